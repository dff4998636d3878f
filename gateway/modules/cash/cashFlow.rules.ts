/** Calls for other programs: classify many movements at once, and read the cash flow. */
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { CentroCustoSchema } from "#schema/centrocusto/centro_custo_pb.js";
import {
  MovimentoCaixaSchema,
  MovimentoCaixaService,
  type FluxoCaixaGrupoJson,
  type MovimentoCaixaJson,
} from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { addDays, type Day } from "../../../src/core/money/dueDates.ts";
import { fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { daySpan } from "../../core/zone.ts";
import { findAccount } from "./shared/accounts.ts";
import { balanceOf, during } from "./shared/balances.ts";
import { demandPostable } from "./shared/chart.ts";

const { method } = MovimentoCaixaService;

/** The account of the chart and cost centre in a request, with their names. */
function placesOf(context: Context, planoContaId = "", centroCustoId = ""): MovimentoCaixaJson {
  if (!planoContaId && !centroCustoId)
    throw invalid("Escolha uma conta do plano ou um centro de custo.", "planoContaId");
  const chart = context.records(PlanoContaSchema);
  demandPostable(context, planoContaId);
  return {
    ...(planoContaId && { planoContaId, planoContaNome: chart.get(planoContaId).nome }),
    ...(centroCustoId && {
      centroCustoId,
      centroCustoNome: context.records(CentroCustoSchema).get(centroCustoId).nome,
    }),
  };
}

/** Classifies movements, named by their own ids or those of their source records. All change, or none. */
rule(method.batchUpdate, ({ origemIds = [], planoContaId, centroCustoId }, context) => {
  const wanted = [...new Set(origemIds)].filter(Boolean);
  if (!wanted.length) throw invalid("Informe os lançamentos que devem mudar.", "origemIds");
  const places = placesOf(context, planoContaId, centroCustoId);
  return context.transaction(() => {
    const records = context.records(MovimentoCaixaSchema);
    const found = new Map<string, MovimentoCaixaJson>();
    for (const id of wanted) {
      const movement = records.find(id);
      const own = movement ? [movement] : records.list({ match: { sourceId: id } });
      if (!own.length) throw notFound(`O lançamento ${id} não existe.`);
      for (const one of own) found.set(one.id!, one);
    }
    for (const movement of found.values()) records.update(movement.id!, { ...movement, ...places });
    return {
      updatedCount: found.size,
      message: found.size === 1 ? "1 lançamento alterado." : `${found.size} lançamentos alterados.`,
    };
  });
});

/** Sources that book two sides: over all accounts they are neither income nor expense. */
const paired = new Set(["TRANSFERENCIA", "ABERTURA", "SUPRIMENTO", "SANGRIA", "FECHAMENTO"]);
const pairOf = ({ source = "", sourceId = "" }: MovimentoCaixaJson) =>
  paired.has(source) ? `${source}:${sourceId}` : "";

interface Flow {
  entradas: Cents;
  saidas: Cents;
}
const add = <Key>(flows: Map<Key, Flow>, key: Key, cents: Cents) => {
  const { entradas, saidas } = flows.get(key) ?? { entradas: 0, saidas: 0 };
  flows.set(key, { entradas: entradas + Math.max(0, cents), saidas: saidas + Math.min(0, cents) });
};
const asMoney = ({ entradas, saidas }: Flow = { entradas: 0, saidas: 0 }) => ({
  entradas: fromCents(entradas),
  saidas: fromCents(saidas),
});

/** Converts moments to days, with a cache by hour. */
function days(): (moment: string) => Day {
  const known = new Map<string, Day>();
  return (moment) => {
    const hour = moment.slice(0, 13);
    const day = known.get(hour) ?? dayOf(moment);
    known.set(hour, day);
    return day;
  };
}

const MOST_DAYS = 3700;

rule(method.dashboard, ({ dataInicial, dataFinal, caixa }, context) => {
  const [first, last] = [
    daySpan(dayOf(dataInicial ?? new Date()))!,
    daySpan(dayOf(dataFinal ?? dataInicial ?? new Date()))!,
  ];
  if (first.start > last.end) throw invalid("O início do período vem depois do fim.", "dataInicial");
  if (last.end - first.start > MOST_DAYS * 86_400_000)
    throw invalid("Escolha um período de até dez anos.", "dataFinal");
  const chosen = caixa ? findAccount(context, caixa) : undefined;
  if (caixa && !chosen) throw notFound("Esta conta de caixa ou banco não existe.");
  // Use accounts of one currency only, since different ones cannot be added.
  const accounts = chosen
    ? [chosen]
    : context
        .records(CaixaSchema)
        .list()
        .filter(({ tipoMoeda }) => (tipoMoeda || "BRL") === "BRL");
  const [byAccount, byDay, byGroup] = [new Map<string, Flow>(), new Map<Day, Flow>(), new Map<string, Flow>()];
  const pairs = new Map<string, { day: Day; group: string; cents: Cents }[]>();
  const dayAt = days();
  const query = {
    match: { caixa: accounts.map(({ id }) => id!) },
    conditions: during(["GTE", new Date(first.start)], ["LTE", new Date(last.end)]),
  };
  for (const movement of context.records(MovimentoCaixaSchema).iterate(query)) {
    const entry = {
      day: dayAt(movement.createdAt!),
      group: movement.planoContaNome || "Sem categoria",
      cents: toCents(movement.valor),
    };
    add(byAccount, movement.caixa!, entry.cents);
    const pair = pairOf(movement);
    if (pair) pairs.set(pair, [...(pairs.get(pair) ?? []), entry]);
    else count(entry);
  }
  function count({ day, group, cents }: { day: Day; group: string; cents: Cents }) {
    add(byDay, day, cents);
    add(byGroup, group, cents);
  }
  for (const sides of pairs.values()) if (sides.reduce((sum, { cents }) => sum + cents, 0)) sides.forEach(count);
  const contas = accounts.map(({ id = "", nome }) => {
    const saldoInicial = balanceOf(context, id, new Date(first.start - 1));
    const flow = byAccount.get(id) ?? { entradas: 0, saidas: 0 };
    return {
      caixa: id,
      caixaNome: nome,
      saldoInicial: fromCents(saldoInicial),
      ...asMoney(flow),
      saldoFinal: fromCents(saldoInicial + flow.entradas + flow.saidas),
    };
  });
  let saldo = contas.reduce((cents, { saldoInicial }) => cents + toCents(saldoInicial), 0);
  const dias = [];
  for (let dia = dayOf(new Date(first.start)); dia <= dayOf(new Date(last.end)); dia = addDays(dia, 1)) {
    const flow = byDay.get(dia);
    saldo += flow ? flow.entradas + flow.saidas : 0;
    dias.push({ dia, ...asMoney(flow), saldo: fromCents(saldo) });
  }
  const grupos = [...byGroup].map(([nome, flow]): FluxoCaixaGrupoJson => ({ nome, ...asMoney(flow) }));
  return { contas, dias, grupos: grupos.toSorted((a, b) => (a.nome! < b.nome! ? -1 : 1)) };
});
