/** What people read about money and goods, all at once: for what must not change anything. */
import type { CartaCreditoJson } from "#schema/cartacredito/carta_credito_pb.js";
import type { DreJson } from "#schema/financial/financial_pb.js";
import type { MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { Refusal } from "../core/errors.ts";
import { reais } from "./paper.ts";
import { cents, openTitles } from "./sales.ts";
import { Trouble } from "./story.ts";
import type { Town } from "./town.ts";

/** Amounts by what they are called; those that are 0 are left out. */
async function look(town: Town): Promise<Seen> {
  const seen = new Map<string, number>();
  const add = (what: string, amount: number) => {
    const sum = (seen.get(what) ?? 0) + amount;
    if (sum) seen.set(what, sum);
    else seen.delete(what);
  };
  for (const { caixa = "", valor } of await town.list<MovimentoCaixaJson>("/movimento-caixa/list", {}))
    // Whoever gives cash back may have another drawer than the one into which it came.
    add(`money in ${["bank", "safe"].includes(caixa) ? caixa : "all drawers"}`, cents(valor));
  for (const { tipo, pessoaNome, divida, vencimento, origem } of await openTitles(town, {})) {
    add(`${tipo === "pag" ? "owed to" : "owed by"} ${pessoaNome}`, cents(divida));
    // What a note adds is due when it is asked for, and that is later the second time.
    if (origem !== "NFE")
      add(`days of the debts of ${pessoaNome}`, 100 * Math.floor(Date.parse(vencimento!) / 86_400_000));
  }
  for (const { pessoa, divida } of await town.list<PedidoJson>("/pedidos/list", { situacao: "PENDENTE" }))
    add(`open sales of ${pessoa?.nome}`, cents(divida));
  for (const { pessoa, saldo } of await town.list<CartaCreditoJson>("/cartas-credito/list", { situacao: "ABERTA" }))
    add(`letters of ${pessoa?.nome}`, cents(saldo));
  for (const { nome, quantidadeEstoqueTotal = 0, custoMedio } of await town.list<ProdutoJson>("/produtos/list", {})) {
    add(`hundredths of ${nome} in stock`, Math.round(100 * quantidadeEstoqueTotal));
    add(`cost of ${nome}`, cents(custoMedio));
  }
  for (const regime of ["CAIXA", "COMPETENCIA"]) {
    const conditions = [
      { fieldName: "periodo", operator: "GTE", value: "2026-01-01" },
      { fieldName: "periodo", operator: "LTE", value: "2030-12-31" },
      { fieldName: "regime", value: regime },
    ];
    const report = { reportType: "REPORT_TYPE_DRE", filter: { conditions } };
    const { dre } = await town.call<{ dre: DreJson }>("Ana", "POST", "/financial/report", report);
    for (const { group, chartOfAccountName, realized } of dre.items ?? [])
      if (!group) add(`“${chartOfAccountName}” in the income statement (${regime})`, cents(realized));
  }
  return seen;
}

type Seen = Map<string, number>;

/** What differs between both, as [what, first, second]. Averages are worked out anew, and may differ by a cent. */
const differences = (first: Seen, second: Seen): [string, number, number][] =>
  [...new Set([...first.keys(), ...second.keys()])]
    .map((what): [string, number, number] => [what, first.get(what) ?? 0, second.get(what) ?? 0])
    .filter(([what, one, other]) => Math.abs(one - other) > (what.startsWith("cost") ? 1 : 0));

/** Does what must leave everything as it was. If it answers false, something stays of it. */
export async function leavesAll(town: Town, work: () => Promise<boolean>): Promise<void> {
  const before = await look(town);
  if (!(await work())) return;
  const faults = differences(before, await look(town)).map(([what, one, other]) => ({
    name: "leavesAll",
    text: `Nothing must be different now.\n   ${what}: before ${reais(one)}, now ${reais(other)}`,
  }));
  if (faults.length) throw new Trouble(town, faults);
}

type Work = (town: Town) => Promise<unknown>;

/** Does the same in two ways, each in a copy of the company: people must see the same then, and be refused alike. */
export async function leadToSame(town: Town, one: Work, other: Work): Promise<void> {
  const [first, second] = [await endOf(town, one), await endOf(town, other)];
  // How far they get before they are refused does not matter.
  if (first.refusal && second.refusal) return;
  const texts = differences(first.seen, second.seen).map(
    ([what, left, right]) => `${what}: ${reais(left)} in the first way, ${reais(right)} in the second`,
  );
  if (Boolean(first.refusal) !== Boolean(second.refusal))
    texts.push(`refused: “${first.refusal}” in the first way, “${second.refusal}” in the second`);
  if (texts.length)
    throw new Trouble(
      town,
      texts.map((text) => ({ name: "leadToSame", text: `Both ways must lead to the same end.\n   ${text}` })),
    );
}

const endOf = (town: Town, work: Work): Promise<{ seen: Seen; refusal: string }> =>
  town.inCopy(async (copy) => {
    let refusal = "";
    await work(copy).catch((error: unknown) => {
      if (!(error instanceof Refusal)) throw error;
      refusal = error.message;
    });
    return { seen: await look(copy), refusal };
  });
