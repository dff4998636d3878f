/** The chart of accounts for everybody who makes accounts or posts to them. Only accounts without others below take postings. */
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

/** A form that was opened before names what a colleague has deleted since: no report would find the money there. */
const isDeleted = (context: Context, desc: typeof PlanoContaSchema | typeof CentroCustoSchema, id: string): boolean =>
  Boolean(id) && context.records(desc).hidden({ ids: [id] }).length > 0;

export function demandCentre(context: Context, id = "", field = "centroCustoId"): void {
  if (isDeleted(context, CentroCustoSchema, id))
    throw invalid("Este centro de custo foi excluído. Escolha outro.", field);
}

/** For an account that somebody chooses; what the system posts by itself follows what was chosen once. */
export function demandPostable(context: Context, id = "", field = "planoContaId"): void {
  if (isDeleted(context, PlanoContaSchema, id))
    throw invalid("Esta conta do plano foi excluída. Escolha outra.", field);
  if (groupsOthers(context, id)) throw invalid("Esta conta do plano agrupa outras. Escolha uma delas.", field);
}

/** The members of the settings that name accounts for what the system posts. */
export const settingsAccounts = [
  "planoContaEntradaId",
  "planoContaSaidaId",
  "comissaoPlanoContaId",
  "planoContaPerdaCombustivelId",
] as const satisfies (keyof VendasJson)[];

/** Accounts that the settings name cannot be deleted, nor begin to group others. */
export function demandNotInSettings(context: Context, { id = "", codigo, nome }: PlanoContaJson, before: string): void {
  const { vendas = {} } = context.records(ConfigSchema).find(context.orgId) ?? {};
  if (settingsAccounts.some((member) => vendas[member] === id))
    throw invalid(
      `A conta ${codigo} ${nome} recebe lançamentos que o sistema faz. Escolha outra nas configurações antes de ${before}.`,
    );
}

/** "1" on the first level, "1.01" on the second, "1.01.003" below. */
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

/** A new account as it is stored: in its place, with the code that was typed or the next free one. */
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

/** For imports, which name accounts that are not there yet. */
export const makeAccount = (context: Context, account: PlanoContaJson): PlanoContaJson =>
  chart(context).create(placeAccount(context, account));
