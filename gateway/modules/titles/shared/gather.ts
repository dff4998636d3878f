/** Replaces titles by new ones: a merge, an agreement's invoice, or a renegotiation. The new titles have the debt of that day. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { isSameCurrency } from "../../../../src/core/money/currencies.ts";
import { dayOf, startOf, today } from "../../../../src/core/money/days.ts";
import { daysBetween, type Day, dueDates } from "../../../../src/core/money/dueDates.ts";
import { fromCents, split, type Cents } from "../../../../src/core/money/money.ts";
import { isOperators } from "../../../../src/modules/titles/shared/titleSources.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { pick } from "../../../core/pick.ts";
import { newId } from "../../../core/records.ts";
import { debtOn, earlyOffer, principalLeft, settled, withoutDiscount } from "./debt.ts";
import { followSale } from "./receivables.ts";
import { RENEGOTIATION } from "./successors.ts";
import { closedText, describe, keepTitle, titleLabel, titles } from "./titles.ts";

/** The origin of titles that collect others: an agreement's invoice, or a merge. */
export const INVOICE = "FATURA";
export const MERGE = "MESCLAGEM";

/** Refuses titles that are not open, and names the first one. */
export function demandOpen(list: readonly ContasJson[]): void {
  const blocked = list.find(({ situacao }) => situacao !== "PENDENTE");
  if (blocked) throw invalid(`Nada foi feito: ${titleLabel(blocked)} ${closedText(blocked)}.`);
}

function demandAlike(list: readonly ContasJson[]): void {
  const [first] = list;
  const differs = (member: keyof ContasJson) => list.some((title) => (title[member] || "") !== (first[member] || ""));
  if (differs("tipo")) throw invalid("Escolha só contas a pagar ou só contas a receber.");
  if (differs("pessoaId") || (!first.pessoaId && differs("pessoaNome")))
    throw invalid(
      "As contas devem ser todas da mesma pessoa. Se uma só responde por todas, como a empresa pelos funcionários, escolha-a antes em cada conta.",
    );
  if (list.some(({ tipoMoeda }) => !isSameCurrency(tipoMoeda, first.tipoMoeda)))
    throw invalid("As contas devem ser todas na mesma moeda.");
}

/** Without what is let off for early payment: what takes the place of these titles is paid later. */
const debtOf = (list: readonly ContasJson[]) =>
  list.reduce((sum, title) => sum + debtOn(withoutDiscount(title)).total, 0);

/** The discount for early payment: the one that all titles have, or else what they let off now, until the first of their days. */
function earlyDiscount(list: readonly ContasJson[], due: Day): ContasJson {
  const [{ descontoDiaPercentual, descontoDiasAteVencimento }] = list;
  const days = list.flatMap((title) => earlyOffer(title)?.until ?? []).sort();
  if (!days.length) return {};
  const isSame = list.every(
    (title) =>
      !title.descontoDiaValor &&
      !title.totalPago &&
      title.descontoDiaPercentual === descontoDiaPercentual &&
      title.descontoDiasAteVencimento === descontoDiasAteVencimento,
  );
  if (isSame && days.length === list.length) return { descontoDiaPercentual, descontoDiasAteVencimento };
  return {
    descontoDiaValor: fromCents(list.reduce((sum, title) => sum + debtOn(title).discount, 0)),
    descontoDiasAteVencimento: daysBetween(days[0]!, due),
  };
}

/** The share for a second chart account, as the weighted average of all titles. */
function dividedLike(list: readonly ContasJson[]): ContasJson {
  const { rateioContaId, rateioContaNome } = list.find((title) => title.rateioContaId) ?? {};
  if (!rateioContaId) return {};
  const cents = (titles: readonly ContasJson[], partOf: (title: ContasJson) => number) =>
    titles.reduce((sum, title) => sum + principalLeft(title) * partOf(title), 0);
  const there = cents(
    list.filter((title) => title.rateioContaId === rateioContaId),
    ({ rateioPercentual = 0 }) => rateioPercentual,
  );
  return { rateioContaId, rateioContaNome, rateioPercentual: there / cents(list, () => 1) };
}

/** As many of the different texts as fit, and how many more there are. */
function namesWithin(most: number, texts: readonly (string | undefined)[]): string {
  const names = [...new Set(texts.flatMap((text) => text?.trim() || []))];
  const told = names.map((_, place) => {
    const rest = names.length - place - 1;
    return names.slice(0, place + 1).join(", ") + (rest ? ` e mais ${rest}` : "");
  });
  return told.findLast((text) => text.length <= most) ?? (told[0] ?? "").slice(0, most);
}

/** What the collected titles were for, as their customer knows it. */
export const contentsOf = (list: readonly ContasJson[]): Pick<ContasJson, "descricao" | "numDocumento"> => ({
  descricao: namesWithin(
    120,
    list.map(({ descricao }) => descricao),
  ),
  numDocumento: namesWithin(
    60,
    list.map(({ numDocumento }) => numDocumento),
  ),
});

/** What it costs to pay late. */
const lateTerms = [
  "multaPercentual",
  "multaDiaPercentual",
  "multaDiaValor",
  "multaDiasAposVencimento",
  "jurosMesPercentual",
  "jurosDiaPercentual",
  "jurosDiaValor",
  "jurosDiasAposVencimento",
] as const satisfies (keyof ContasJson)[];

/** Members that the new title takes over from the old ones, where they are all the same. */
function inherited(list: readonly ContasJson[]): ContasJson {
  const [first] = list;
  const same = (member: keyof ContasJson) => list.every((title) => title[member] === first[member]);
  return {
    tipo: first.tipo,
    pessoaId: first.pessoaId,
    pessoaNome: first.pessoaNome,
    pessoaCpfCnpj: first.pessoaCpfCnpj,
    tipoMoeda: first.tipoMoeda,
    cotacaoMoeda: first.cotacaoMoeda,
    ...(same("planoContaId") && {
      planoContaId: first.planoContaId,
      planoContaNome: first.planoContaNome,
      ...dividedLike(list),
    }),
    ...(same("centroCustoId") && { centroCustoId: first.centroCustoId, centroCustoNome: first.centroCustoNome }),
    ...pick(first, lateTerms.filter(same)),
    // Of cheques without funds comes a debt that the customer pays anew: it can carry a boleto, and plans charge it.
    ...(same("tipoPagamento") && first.tipoPagamento !== "CHEQUE" && { tipoPagamento: first.tipoPagamento }),
    orgId: first.orgId,
    orgNome: first.orgNome,
    pagamentos: [],
  };
}

function replaceTitles(context: Context, list: readonly ContasJson[], faturaId: string): void {
  const gone = {
    situacao: "QUITADO",
    baixadoSistema: true,
    faturaId,
    boletoUrl: "",
    boletoLinhaDigitavel: "",
    boletoVencimento: undefined,
  };
  for (const title of list)
    keepTitle(context, { ...title, ...gone, dataHoraQuitacao: new Date().toISOString() }, title);
}

export interface Agreement {
  count: number;
  firstDay: Day;
  /** 0 means the current debt. */
  total: Cents;
  /** The debt that the user saw, for refusing if it has changed since, such as by a payment; 0 skips the check. */
  debt: Cents;
}

/** Replaces old titles by new instalments. The accounts of their sales no longer contain these receivables. */
export function renegotiateTitles(
  context: Context,
  list: readonly ContasJson[],
  { count, firstDay, total, debt }: Agreement,
): ContasJson[] {
  demandOpen(list);
  demandAlike(list);
  const others = list.find(isOperators);
  if (others)
    throw invalid(`Nada foi feito: ${titleLabel(others)} é da operadora do pagamento, que paga nos seus dias.`);
  const owed = debtOf(list);
  if (debt && debt !== owed)
    throw invalid(
      `A dívida mudou e agora soma ${formataDinheiro(fromCents(owed), list[0].tipoMoeda)}. Abra a renegociação de novo.`,
      "divida",
    );
  const amounts = split(total || owed, count, "first");
  if (amounts.some((cents) => cents <= 0)) throw invalid("O valor não chega para tantas parcelas.", "parcelas");
  const { descricao, numDocumento } = contentsOf(list);
  return context.transaction(() => {
    const origemId = newId();
    for (const title of list) followSale(context, { ...title, situacao: "QUITADO" });
    replaceTitles(context, list, origemId);
    return dueDates(firstDay, count, "month").map((day, index) =>
      keepTitle(context, {
        ...inherited(list),
        origem: RENEGOTIATION,
        origemId,
        descricao: describe(`Renegociação: ${descricao}`),
        numDocumento,
        numero: titles(context).nextNumber("numero"),
        parcela: `${index + 1}/${count}`,
        parcelas: count,
        valor: fromCents(amounts[index]),
        vencimento: startOf(day),
      }),
    );
  });
}

export function gatherTitles(
  context: Context,
  list: readonly ContasJson[],
  further: ContasJson & { origem: typeof INVOICE | typeof MERGE; dueDay?: Day },
): ContasJson {
  demandOpen(list);
  demandAlike(list);
  const { dueDay, ...own } = further;
  // No part is late before its own day: what has run already is in the amount.
  const latest = list
    .map(({ vencimento }) => (vencimento ? dayOf(vencimento) : today()))
    .sort()
    .at(-1)!;
  const due = dueDay ?? (latest < today() ? today() : latest);
  return context.transaction(() => {
    const gathered = keepTitle(context, {
      ...inherited(list),
      ...earlyDiscount(list, due),
      ...own,
      descricao: describe(own.descricao ?? ""),
      numero: titles(context).nextNumber("numero"),
      valor: fromCents(debtOf(list)),
      vencimento: startOf(due),
    });
    replaceTitles(context, list, gathered.id!);
    return settled(titles(context).get(gathered.id!));
  });
}
