/** What belongs to one document alone, such as the hours that were worked for it, stays out of its copies. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Context } from "../../../core/context.ts";

type Preparation = (context: Context, order: PedidoJson) => PedidoJson;
const preparations: Preparation[] = [];
export const beforeCopying = (prepare: Preparation): void => void preparations.push(prepare);
export const toCopy: Preparation = (context, order) =>
  preparations.reduce((result, prepare) => prepare(context, result), order);
