/** Lets areas follow payables of which more is open again, within the transaction that has done it. */
import type { ContasJson, PagamentoJson } from "#schema/contas/contas_pb.js";
import type { Context } from "../../../core/context.ts";

type Follower = (context: Context, title: ContasJson, payment?: PagamentoJson) => void;
const followers: Follower[] = [];

/** `payment` is the one that was cancelled; without it, another title had taken the place of this one until now. */
export const afterReopening = (follow: Follower): void => void followers.push(follow);

export function tellReopened(context: Context, title: ContasJson, payment?: PagamentoJson): void {
  if (title.tipo === "pag") for (const follow of followers) follow(context, title, payment);
}
