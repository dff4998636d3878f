/** Rights for titles: payables and receivables share their calls, so the kind of the title decides which right is needed. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { isTitleKind, titleKinds, type TitleKind } from "../../../src/modules/titles/shared/kinds.ts";
import { isOperators } from "../../../src/modules/titles/shared/titleSources.ts";
import type { Context } from "../../core/context.ts";
import { forbidden, invalid } from "../../core/errors.ts";
import { titles } from "./shared/titles.ts";

type TitleAction =
  | "consulta"
  | "cria"
  | "altera"
  | "exclui"
  | "baixa"
  | "cancelamento"
  | "importacao"
  | "exportacao"
  | "ai.le_documento";

export const demandTitleRight = (context: Context, tipo: string | undefined, action: TitleAction): void =>
  context.demand(`${titleKinds[kindOf(tipo)].permission}.${action}`);

export function kindOf(tipo: string | undefined): TitleKind {
  if (!isTitleKind(tipo)) throw invalid("A chamada não diz se a conta é a pagar ou a receber.", "tipo");
  return tipo;
}

/** Which kinds of titles the user may see: the wanted one, or both. */
export function visibleKinds(context: Context, wanted = ""): TitleKind[] {
  const kinds = (wanted ? [kindOf(wanted)] : (["pag", "rec"] as const)).filter((kind) =>
    context.can(`${titleKinds[kind].permission}.consulta`),
  );
  if (!kinds.length) throw forbidden(undefined, `${titleKinds[wanted === "pag" ? "pag" : "rec"].permission}.consulta`);
  return kinds;
}

/** Reads a title, and refuses users without the right for this action on its kind. */
export function readTitle(context: Context, id: string, action: TitleAction): ContasJson {
  if (!id) throw invalid("A chamada não diz qual é a conta.", "id");
  const title = titles(context).get(id);
  demandTitleRight(context, title.tipo, action);
  // Nobody at the counter has this money: it comes by the bank, and a cashier could call it paid that never will be.
  if (action === "baixa" && title.tipo === "rec" && isOperators(title)) demandTitleRight(context, "rec", "altera");
  return title;
}

/** Reads these titles in their order, without duplicates. */
export function readTitles(context: Context, ids: readonly string[], action: TitleAction): ContasJson[] {
  const wanted = [...new Set(ids)].filter(Boolean);
  if (!wanted.length) throw invalid("Selecione ao menos uma conta.", "ids");
  return wanted.map((id) => readTitle(context, id, action));
}
