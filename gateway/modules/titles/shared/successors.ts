/** Renegotiated titles, and the instalments that replace them. */
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import type { Context } from "../../../core/context.ts";

export const RENEGOTIATION = "RENEGOCIACAO";

/** The id in `faturaId` of the titles that this one has replaced. */
export const successorId = ({ id = "", origem, origemId }: ContasJson): string =>
  (origem === RENEGOTIATION && origemId) || id;

export const replacedBy = (context: Context, title: ContasJson): ContasJson[] =>
  context.records(ContasSchema).list({ match: { faturaId: successorId(title) } });

/** The titles that have replaced this one: an invoice, or all instalments of a renegotiation. */
export function successorsOf(context: Context, { faturaId = "" }: ContasJson): ContasJson[] {
  const titles = context.records(ContasSchema);
  const gathered = titles.find(faturaId);
  return gathered
    ? [gathered]
    : titles.list({ match: { origem: RENEGOTIATION, origemId: faturaId }, orderBy: [{ fieldName: "numero" }] });
}

/** The titles, with all that have replaced them, over any number of steps. */
export function withSuccessors(context: Context, titles: readonly ContasJson[]): ContasJson[] {
  const all = new Map(titles.map((title) => [title.id, title]));
  for (const title of all.values()) {
    for (const successor of title.baixadoSistema ? successorsOf(context, title) : []) all.set(successor.id, successor);
  }
  return [...all.values()];
}

/** Says which title has replaced this one: "faz parte de uma fatura (conta nº 17)". */
export function replacementText(context: Context, title: ContasJson): string {
  const [successor] = successorsOf(context, title);
  return `faz parte de uma ${successor?.origem === RENEGOTIATION ? "renegociação" : "fatura"}${successor ? ` (conta nº ${successor.numero})` : ""}`;
}

/** The title with all instalments of the same renegotiation, in their order. */
export const withSiblings = (context: Context, title: ContasJson): ContasJson[] =>
  successorId(title) === title.id
    ? [title]
    : successorsOf(context, { faturaId: title.origemId }).map((one) => (one.id === title.id ? title : one));
