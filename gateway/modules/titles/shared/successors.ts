/** Renegotiated titles, and the instalments that replace them. */
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import { fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { titleSourceFacts } from "../../../../src/modules/titles/shared/titleSources.ts";
import type { Context } from "../../../core/context.ts";
import { principalLeft } from "./debt.ts";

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

export interface Part {
  numero: string;
  descricao: string;
  valor: number;
}

/** What an invoice or a merge asks for, one by one and adding up to its amount. Other titles have no parts. */
export function gatheredParts(context: Context, title: ContasJson, amount: Cents = toCents(title.valor)): Part[] {
  if (!titleSourceFacts(title.origem).gathers || title.origem === RENEGOTIATION) return [];
  const replaced = replacedBy(context, title).toSorted((one, other) => one.numero! - other.numero!);
  const parts = replaced.flatMap((part) => {
    const left = principalLeft(part);
    const own = gatheredParts(context, part, left);
    const { numDocumento, numero, descricao = "" } = part;
    return own.length ? own : [{ numero: numDocumento || String(numero), descricao, valor: fromCents(left) }];
  });
  const rest = amount - parts.reduce((sum, { valor }) => sum + toCents(valor), 0);
  if (!parts.length || !rest) return parts;
  return [...parts, { numero: "", descricao: rest > 0 ? "Acréscimos" : "Já pago ou abatido", valor: fromCents(rest) }];
}
