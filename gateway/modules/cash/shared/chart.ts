/** The chart of accounts, as other modules use it. Only accounts without others below them take postings. */
import { CentroCustoSchema } from "#schema/centrocusto/centro_custo_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { VendasJson } from "#schema/config/sales_pb.js";
import { PlanoContaSchema, type PlanoContaJson } from "#schema/planocontas/plano_contas_pb.js";
import { byCode } from "../../../../src/modules/cash/shared/incomeStatement.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import type { Records } from "../../../core/records.ts";

export const chart = (context: Context): Records<typeof PlanoContaSchema> => context.records(PlanoContaSchema);

export const childrenOf = (context: Context, parentId = ""): PlanoContaJson[] =>
  chart(context).list({ match: { parentId } }).toSorted(byCode);

export const groupsOthers = (context: Context, id = ""): boolean =>
  Boolean(id) && chart(context).exists({ match: { parentId: id } });

/** Whether the account or cost centre was deleted, as an older page may still name it: no report would find the money there. */
const isDeleted = (context: Context, desc: typeof PlanoContaSchema | typeof CentroCustoSchema, id: string): boolean =>
  Boolean(id) && context.records(desc).hidden({ ids: [id] }).length > 0;

export function demandCentre(context: Context, id = "", field = "centroCustoId"): void {
  if (isDeleted(context, CentroCustoSchema, id))
    throw invalid("Este centro de custo foi excluído. Escolha outro.", field);
}

/** Refuses a chosen account that groups others. */
export function demandPostable(context: Context, id = "", field = "planoContaId"): void {
  if (isDeleted(context, PlanoContaSchema, id))
    throw invalid("Esta conta do plano foi excluída. Escolha outra.", field);
  if (groupsOthers(context, id)) throw invalid("Esta conta do plano agrupa outras. Escolha uma delas.", field);
}

/** Members of the settings that name accounts for automatic postings. */
export const settingsAccounts = [
  "planoContaEntradaId",
  "planoContaSaidaId",
  "comissaoPlanoContaId",
  "planoContaPerdaCombustivelId",
] as const satisfies (keyof VendasJson)[];

/** Refuses to delete an account that the settings name, or to put others below it. */
export function demandNotInSettings(context: Context, { id = "", codigo, nome }: PlanoContaJson, before: string): void {
  const { vendas = {} } = context.records(ConfigSchema).find(context.orgId) ?? {};
  if (settingsAccounts.some((member) => vendas[member] === id))
    throw invalid(
      `A conta ${codigo} ${nome} recebe lançamentos que o sistema faz. Escolha outra nas configurações antes de ${before}.`,
    );
}

/** The code of an account by its place: "1", "1.01" or "1.01.003". */
export const codeAt = (parent: PlanoContaJson | undefined, place: number): string => {
  if (!parent) return String(place);
  const digits = (parent.codigo ?? "").includes(".") ? 3 : 2;
  return `${parent.codigo}.${String(place).padStart(digits, "0")}`;
};

function nextCode(context: Context, parent: PlanoContaJson | undefined): string {
  const taken = new Set(childrenOf(context, parent?.id).map(({ codigo }) => codigo));
  let place = Math.max(1, [...taken].filter(Boolean).length + 1);
  while (taken.has(codeAt(parent, place))) place++;
  return codeAt(parent, place);
}

/** Prepares a new account for storing: its place, and the typed code or the next free one. */
export function placeAccount(context: Context, account: PlanoContaJson): PlanoContaJson {
  const parent = account.parentId ? chart(context).get(account.parentId) : undefined;
  if (parent) demandNotInSettings(context, parent, "pôr contas dentro dela");
  const codigo = account.codigo?.trim() || nextCode(context, parent);
  const start = parent ? `${parent.codigo}.` : "";
  if (!codigo.startsWith(start) || !/^\d+$/.test(codigo.slice(start.length)))
    throw invalid(
      `O código segue o lugar da conta: aqui, um como ${nextCode(context, parent)}. Deixe-o vazio para receber o próximo.`,
      "planoConta.codigo",
    );
  if (chart(context).exists({ match: { codigo } }))
    throw invalid(`Já existe uma conta com o código ${codigo}.`, "planoConta.codigo");
  return { ...account, codigo, tipo: parent?.tipo || account.tipo };
}

/** Makes an account that an import names and that does not exist yet. */
export const makeAccount = (context: Context, account: PlanoContaJson): PlanoContaJson =>
  chart(context).create(placeAccount(context, account));
