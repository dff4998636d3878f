import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { Context } from "../../../core/context.ts";

export const moveStock = (_context: Context, _note: NfeJson): void => undefined;
export const returnStock = (_context: Context, _note: NfeJson): void => undefined;
