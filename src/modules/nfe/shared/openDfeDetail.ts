import { NfeService } from "./NfeService";
import { noteKind } from "./noteKinds";

/** Opens a note on its own screen. */
export const openDfeDetail = (kind: string, id: string): unknown => new NfeService().router?.push({ path: `/${noteKind(kind).path}`, query: { id } });
