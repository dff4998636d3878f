import type { GoalJson } from "#schema/salestarget/salestarget_pb.js";

/** "USD"; a goal that names none is in reais. */
export const goalCurrency = ({ currencyType = "CURRENCY_TYPE_BRL" }: GoalJson): string =>
  /^CURRENCY_TYPE_([A-Z]{3})$/.exec(currencyType)?.[1] ?? "BRL";
