/** Lets areas follow debts that customers pay by card, within the transaction that books the payment. */
import type { ContasJson, PagamentoJson } from "#schema/contas/contas_pb.js";
import type { Context } from "../../../core/context.ts";

/** `owed`: what the card company owes for the payment. */
type Follower = (context: Context, payment: PagamentoJson, owed: readonly ContasJson[]) => void;
const followers: Follower[] = [];

export const afterCardPayment = (follow: Follower): void => void followers.push(follow);

export const tellPaidByCard: Follower = (...told) => {
  for (const follow of followers) follow(...told);
};
