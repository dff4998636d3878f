/** Whoever might change sales could change their prices, until that became a right of its own. */
import { documentTypes } from "../../../src/modules/orders/shared/documentTypes.ts";
import { PRICE_RIGHT } from "../../../src/modules/orders/shared/limits.ts";
import { grantOnce } from "../../core/access/newRights.ts";
import { atStart } from "../../core/starting.ts";
import type { Store } from "../../core/store.ts";

const changing = [...new Set(documentTypes.map(({ permission }) => `${permission}.altera`))];

export const grantPriceRight = (store: Store): void => grantOnce(store, "gateway.PriceRight", PRICE_RIGHT, changing);
atStart(grantPriceRight);
