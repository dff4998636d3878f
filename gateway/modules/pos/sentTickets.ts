/**
 * The tickets that the gateway has put together for somebody lately. Phones send them back to have them printed elsewhere: what
 * nobody has ordered must not reach the kitchen that way, since its guests would have no bill.
 */
import type { ProducaoJobJson } from "#schema/pedido/production_pb.js";
import { whileRunning } from "../../core/starting.ts";

/** How long a phone may take to have a ticket printed, with all its tries. */
const KEPT_MS = 10 * 60_000;
interface Sent {
  org: string;
  job: ProducaoJobJson;
  /** Until when it may be printed. */
  until: number;
}
const sent = whileRunning(new Map<string, Sent>());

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
  for (const [key, { until }] of sent) if (until < now) sent.delete(key);
  for (const job of jobs) sent.set(keyOf(org, job, isReprint), { org, job, until: now + KEPT_MS });
}

export const wasSent = (org: string, job: ProducaoJobJson, isReprint?: boolean): boolean =>
  (sent.get(keyOf(org, job, isReprint))?.until ?? 0) >= Date.now();

/** What is on paper is not printed again, unless somebody asks for a copy. */
export const forgetSent = (org: string, job: ProducaoJobJson, isReprint?: boolean): void =>
  void sent.delete(keyOf(org, job, isReprint));

/** Whoever says how the tickets of these items went has done with them: what failed is put together anew. */
export function forgetItems(org: string, itemIds: readonly (string | undefined)[]): void {
  for (const [key, one] of sent)
    if (one.org === org && one.job.itens?.some(({ itemId }) => itemIds.includes(itemId))) sent.delete(key);
}
