/**
 * The tickets that the gateway has put together for somebody lately. Phones send them back to have them printed elsewhere: what
 * nobody has ordered must not reach the kitchen that way, since its guests would have no bill.
 */
import type { ProducaoJobJson } from "#schema/pedido/production_pb.js";
import { whileRunning } from "../../core/starting.ts";

/** How long a phone may take to have a ticket printed, with all its tries. */
const KEPT_MS = 10 * 60_000;
/** Ticket → until when it may be printed. */
const sent = whileRunning(new Map<string, number>());

const keyOf = (org: string, { impressora, mesaCartao, dataHora, itens = [] }: ProducaoJobJson, isReprint = false) =>
  JSON.stringify([
    org,
    impressora?.id ?? "",
    mesaCartao ?? "",
    dataHora ?? "",
    isReprint,
    itens.map(({ itemId, nome, quantidade, un, obs, cancelado }) => [
      itemId ?? "",
      nome ?? "",
      Number(quantidade ?? 0),
      un ?? "",
      obs ?? "",
      Boolean(cancelado),
    ]),
  ]);

export function keepSent(org: string, jobs: readonly ProducaoJobJson[], isReprint: boolean): void {
  const now = Date.now();
  for (const [key, until] of sent) if (until < now) sent.delete(key);
  for (const job of jobs) sent.set(keyOf(org, job, isReprint), now + KEPT_MS);
}

export const wasSent = (org: string, job: ProducaoJobJson, isReprint?: boolean): boolean =>
  (sent.get(keyOf(org, job, isReprint)) ?? 0) >= Date.now();

/** What is on paper is not printed again, unless somebody asks for a copy. */
export const forgetSent = (org: string, job: ProducaoJobJson, isReprint?: boolean): void =>
  void sent.delete(keyOf(org, job, isReprint));
