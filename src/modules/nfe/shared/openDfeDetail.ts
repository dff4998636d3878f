import { NfeService } from "./NfeService";
import { segmentOf } from "./codes";

/** Opens a note on its own screen. */
export const openDfeDetail = (kind: string, id: string): unknown => new NfeService().router?.push({ path: `/${segmentOf(kind)}`, query: { id } });
