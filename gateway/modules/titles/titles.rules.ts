/** Single titles: the record, its cancellation and its payments. */
import { CartaCreditoSchema } from "#schema/cartacredito/carta_credito_pb.js";
import { ContasSchema, type ComprovanteJson, type ContasJson, type PagamentoJson } from "#schema/contas/contas_pb.js";
import type { AlcanceJson } from "#schema/contas/operations_pb.js";
import { ContasService } from "#schema/contas/service_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { isSameCurrency } from "../../../src/core/money/currencies.ts";
import { countText, formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, dayText, startOf, today } from "../../../src/core/money/days.ts";
import { addDays, daysBetween, dueDates, MOST_INSTALMENTS } from "../../../src/core/money/dueDates.ts";
import { fromCents, split, sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import { documentLabel, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { titleKinds, type TitleKind } from "../../../src/modules/titles/shared/kinds.ts";
import { givesChange, paymentTypeFacts } from "../../../src/modules/titles/shared/paymentTypes.ts";
import { isRecurring } from "../../../src/modules/titles/shared/recurring.ts";
import { titleSourceFacts } from "../../../src/modules/titles/shared/titleSources.ts";
import { demandOwnWork } from "../../core/colleagues.ts";
import type { Context } from "../../core/context.ts";
import { forbidden, invalid, naming, Refusal } from "../../core/errors.ts";
import { keepReadOnly, newId } from "../../core/records.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { demandCentre, demandPostable, groupsOthers } from "../cash/shared/chart.ts";
import { moveBackToMistake } from "../cash/shared/mistakes.ts";
import { placesOf, usualPlaces } from "../cash/shared/usualPlaces.ts";
import { storeFile } from "../files/shared/contents.ts";
import { defineApproval, demandApproval } from "../approvals/shared/approvals.ts";
import { boletoFault } from "../billing/shared/validity.ts";
import { oweReturned, returnedOff } from "../nfe/shared/supplierCredits.ts";
import { commissionsBilled } from "../orders/shared/commissions.ts";
import { openSaleOf, quoteAhead } from "../orders/shared/openSaleOf.ts";
import { salesSettings } from "../orders/shared/settings.ts";
import { tellTakenBack } from "../orders/shared/takenBack.ts";
import { isWage } from "./shared/advances.ts";
import { debtOn, inReais, isBooked, isReturn, settled } from "./shared/debt.ts";
import { isSetOff, takeBackSetOff } from "./shared/owedBack.ts";
import { paymentOf } from "./shared/paymentIds.ts";
import { titleFilter } from "./shared/queries.ts";
import { followSale } from "./shared/receivables.ts";
import { isLastOne, nextDue, skipOne } from "./daily.rules.ts";
import { demandTitleRight, kindOf, readTitle } from "./rights.ts";
import { tellLowered } from "./lowered.ts";
import { keepRest, SOLD } from "./shared/soldLetters.ts";
import { replacedBy, replacementText } from "./shared/successors.ts";
import {
  cancelPayment,
  cancelTitle,
  capital,
  closedText,
  dateBack,
  describe,
  gatheredBy,
  keepTitle,
  methodOf,
  paidWith,
  type Payment,
  removeTitle,
  titleLabel,
  titles,
  withoutBoleto,
} from "./shared/titles.ts";
import { askForWithdrawals, payBill, withdrawAgain } from "./shared/withdrawn.ts";
import { tellWithoutMoney } from "./withoutMoney.ts";

// --- Reading

const withBoletoFault = (context: Context, title: ContasJson): ContasJson => ({
  ...title,
  avisoBoleto: boletoFault(context, title),
});

rule(ContasService.method.list, (request, context) => {
  // Calculate the debts for today.
  const contasList = titles(context)
    .list(titleFilter(context, request))
    .map((title) => settled(title));
  // A page that opens a single title asks for it here.
  return {
    contasList: request.ids?.length === 1 ? contasList.map((one) => withBoletoFault(context, one)) : contasList,
  };
});

rule(ContasService.method.get, ({ id = "" }, context) => ({
  contas: withBoletoFault(context, settled(readTitle(context, id, "consulta"))),
}));

// --- Writing

function checkTitle(title: ContasJson): void {
  if (!title.descricao?.trim()) throw invalid("Descrição é obrigatório", "contas.descricao");
  if (title.descricao.trim().length < 5)
    throw invalid("Descrição deve ter entre 5 e 120 caracteres", "contas.descricao");
  if (title.obs && title.obs.length < 5) throw invalid("Observação deve ter entre 5 e 220 caracteres", "contas.obs");
  if (toCents(title.valor) <= 0) throw invalid("Informe um valor maior que zero.", "contas.valor");
  if (!title.vencimento) throw invalid("Vencimento é obrigatório", "contas.vencimento");
  if (title.tipoMoeda && !["BRL", "USD"].includes(title.tipoMoeda))
    throw invalid("A moeda deve ser real (BRL) ou dólar (USD).", "contas.tipoMoeda");
}

/** Creates a title, or one for each instalment; the first gets the rest of the cents, as in sales. */
export function createTitles(context: Context, title: ContasJson): ContasJson[] {
  checkTitle(title);
  const count = Math.max(1, title.parcelas ?? 1);
  if (count > MOST_INSTALMENTS) throw invalid(`Uma conta vai até ${MOST_INSTALMENTS} parcelas.`, "contas.parcelas");
  if (count > 1 && isRecurring(title))
    throw invalid("Uma conta fixa não tem parcelas: ela se repete sozinha.", "contas.parcelas");
  const amounts = split(toCents(title.valor), count, "first");
  if (amounts.some((cents) => cents <= 0)) throw invalid("O valor não chega para tantas parcelas.", "contas.parcelas");
  const days = dueDates(dayOf(title.vencimento!), count, "month");
  demandPostable(context, title.planoContaId, "contas.planoContaId");
  demandCentre(context, title.centroCustoId, "contas.centroCustoId");
  const places = placesOf(title, usualPlaces(context, title.tipo === "rec"));
  const org = context.orgs.find(context.orgId);
  // Programs outside may name the person by id alone; a boleto needs name and document.
  const person = title.pessoaNome ? undefined : context.records(PersonSchema).find(title.pessoaId ?? "");
  return context.transaction(() =>
    amounts.map((cents, index) =>
      keepTitle(context, {
        ...title,
        ...(person && { pessoaNome: person.name, pessoaCpfCnpj: person.cpfCnpj }),
        ...places,
        id: undefined,
        descricao: describe(title.descricao!),
        valor: fromCents(cents),
        vencimento: startOf(days[index]),
        parcela: count > 1 ? `${index + 1}/${count}` : title.parcela,
        numero: titles(context).nextNumber("numero"),
        pagamentos: [],
        periodicidadeOrdem: isRecurring(title) ? title.periodicidadeOrdem || 1 : 0,
        userId: context.caller.user?.id,
        userName: context.caller.user?.name,
        orgId: context.orgId,
        orgNome: companyName(org),
      }),
    ),
  );
}

const own = (contas: ContasJson): ContasJson =>
  keepReadOnly(ContasSchema, contas as JsonObject, undefined) as ContasJson;

/** Switching on automatic settlement needs the right to settle titles. */
function demandSettling(context: Context, { tipo, baixaAutomatica }: ContasJson, before: ContasJson = {}): void {
  if (baixaAutomatica && !before.baixaAutomatica) demandTitleRight(context, tipo, "baixa");
}

/** Sales and purchases make their titles themselves; whoever types one in the evening may not know it. Answers them, and how they are called. */
const JUST_MADE = 7;
interface Known {
  title?: ContasJson;
  sale?: PedidoJson;
  text?: string;
}
function madeAlready(context: Context, title: ContasJson, tipo: TitleKind): Known {
  const { pessoaId, valor, vencimento } = title;
  if (!pessoaId || !vencimento) return {};
  const since = addDays(today(), -JUST_MADE);
  const known = titles(context)
    .list({ match: { tipo, situacao: "PENDENTE", pessoaId, valor } })
    .find(
      ({ origem, createdAt, vencimento: due }) =>
        ["PEDIDO", "ENTRADA", "NFE_ENTRADA"].includes(origem ?? "") &&
        (dayOf(due!) === dayOf(vencimento) || (tipo === "rec" && dayOf(createdAt!) >= since)),
    );
  if (known)
    return {
      title: known,
      text: `Já há a conta nº ${known.numero} de ${known.pessoaNome}, também de ${formataDinheiro(known.valor, known.tipoMoeda)}: "${known.descricao}", com vencimento em ${dayText(dayOf(known.vencimento!))}.`,
    };
  if (tipo === "rec") return waitingSale(context, title);
  if (isRecurring(title) || isWage(title)) return {};
  const commissions = commissionsBilled(context, title);
  const [first] = commissions;
  if (!first) {
    const gathered = gatheredBy(context, title);
    const numbers = new Intl.ListFormat("pt-BR").format(gathered.map(({ numero }) => String(numero)));
    const amount = formataDinheiro(valor, title.tipoMoeda);
    return gathered.length
      ? { title: gathered[0], text: `As contas nº ${numbers} de ${gathered[0]!.pessoaNome} somam também ${amount}.` }
      : {};
  }
  const [from, until] = [first, commissions.at(-1)!].map(({ createdAt }) => dayText(dayOf(createdAt!)));
  const count = countText(commissions.length, "conta a pagar", "contas a pagar");
  const paid = commissions.every(({ situacao, faturaId }) => situacao === "QUITADO" && !faturaId)
    ? ", todas já pagas"
    : "";
  return {
    title: first,
    text: `As comissões de ${first.pessoaNome} por vendas de ${from} a ${until} já estão lançadas: ${formataDinheiro(sum(commissions.map((one) => one.valor ?? 0)))} em ${count}${paid}.`,
  };
}

/** What is sold for a later day stays open until then: its instalments, typed here as well, would be owed twice. */
function waitingSale(context: Context, title: ContasJson): Known {
  const { pessoaId = "", valor, vencimento, createdAt, periodicidadeIndeterminada } = title;
  if (periodicidadeIndeterminada) return {};
  const asked = [context, pessoaId, toCents(valor), dayOf(vencimento!)] as const;
  const sale = openSaleOf(...asked) ?? quoteAhead(...asked);
  // What was owed before is another debt.
  if (!sale || [createdAt, vencimento].some((moment) => moment && dayOf(moment) < dayOf(sale.createdAt!))) return {};
  // So is what he owes again and again, such as each month's rent of a freezer.
  if (
    titles(context).exists({ match: { tipo: "rec", pessoaId, valor, origem: "", situacao: ["PENDENTE", "QUITADO"] } })
  )
    return {};
  return {
    sale,
    text: `${sale.pessoa?.nome} ${documentType(sale.tipo).isOffer ? "vai dever" : "já deve"} ${formataDinheiro(sale.divida, sale.tipoMoeda)}: ${documentLabel(sale)}.`,
  };
}

rule(ContasService.method.create, ({ contas = {}, tipo = "", mesmaDivida }, context) => {
  const kind = kindOf(tipo || contas.tipo);
  demandTitleRight(context, kind, "cria");
  const known = mesmaDivida === false ? {} : madeAlready(context, contas, kind);
  if (known.title && mesmaDivida) return { contas: known.title };
  if (known.sale && mesmaDivida)
    throw invalid(
      documentType(known.sale.tipo).isOffer
        ? `Nada foi lançado. Crie o pedido a partir do ${documentLabel(known.sale)}, e lance nele o pagamento.`
        : `Nada foi lançado. Em ${documentLabel(known.sale)}, lance um pagamento a prazo com estas parcelas: pagas elas, nada fica em aberto.`,
    );
  if (known.text) throw new Refusal(409, "MESMO_DINHEIRO", `${known.text} É a mesma dívida?`);
  demandSettling(context, { ...contas, tipo: kind });
  // What a new company still has to receive and to pay is no income and expense of its first day here. Nothing is due before it is owed.
  const [issued, due] = [contas.createdAt, contas.vencimento].map((moment) => dayOf(moment || new Date()));
  if (issued! > today()) throw invalid("O dia da venda ou da compra está no futuro.", "contas.createdAt");
  const arisen = [issued!, due!].toSorted()[0]!;
  return context.transaction(() => {
    const made = createTitles(context, { ...own(contas), tipo: kind });
    if (arisen < today()) for (const { id } of made) dateBack(context, id!, startOf(arisen));
    return { contas: titles(context).get(made[0]!.id!) };
  });
});

/** Members that can't change once a title is settled or cancelled. */
const frozen = [
  ["valor", "o valor"],
  ["vencimento", "o vencimento"],
  ["tipoMoeda", "a moeda"],
  ["pessoaId", "a pessoa"],
] as const;

const isSame = (member: (typeof frozen)[number][0], a: ContasJson, b: ContasJson) =>
  member === "vencimento"
    ? dayOf(a.vencimento ?? "") === dayOf(b.vencimento ?? "")
    : (a[member] || "") === (b[member] || "");

/** The due date and amount from which the next recurring titles are made: those of this title, or the planned ones if only this one was changed. */
function plannedTerms(stored: ContasJson, next: ContasJson, reach?: AlcanceJson): ContasJson {
  if (!isRecurring(stored)) return {};
  const [due, amount] = [stored.vencimentoPrevisto ?? stored.vencimento!, stored.valorPrevisto || stored.valor];
  const [isAlone, isRow] = [reach === "SO_ESTA", reach === "ESTA_E_SEGUINTES"];
  // A title that is changed back to the plan follows it again.
  const isOwnAmount = isAlone && !isSame("valor", next, { valor: amount });
  const isOwnDay =
    (isAlone || (!isRow && isPutOff(due, next.vencimento!))) && !isSame("vencimento", next, { vencimento: due });
  return {
    ...(!isSame("valor", stored, next) && { valorPrevisto: isOwnAmount ? amount : 0 }),
    ...(!isSame("vencimento", stored, next) && { vencimentoPrevisto: isOwnDay ? due : undefined }),
  };
}

/**
 * Whether a new due date only delays this title, if the user did not say so: it moves into another month, by up to 31 days. Otherwise the whole
 * series moves.
 */
function isPutOff(planned: string, moved: string): boolean {
  const [from, to] = [dayOf(planned), dayOf(moved)];
  return from.slice(0, 7) !== to.slice(0, 7) && Math.abs(daysBetween(from, to)) <= 31;
}

/** Stores a changed title, and removes its boleto if amount or due date have changed. */
export function updateTitle(context: Context, stored: ContasJson, next: ContasJson, reach?: AlcanceJson): ContasJson {
  checkTitle(next);
  if ((next.planoContaId || "") !== (stored.planoContaId || ""))
    demandPostable(context, next.planoContaId, "contas.planoContaId");
  if ((next.centroCustoId || "") !== (stored.centroCustoId || ""))
    demandCentre(context, next.centroCustoId, "contas.centroCustoId");
  const moved = frozen.filter(([member]) => !isSame(member, stored, next));
  if (moved.length && stored.situacao !== "PENDENTE") {
    throw invalid(
      `A conta nº ${stored.numero} ${closedText(stored)}: não é possível mudar ${moved[0][1]}.`,
      `contas.${moved[0][0]}`,
    );
  }
  if (stored.origem === "COMISSAO" && moved.some(([member]) => member === "valor"))
    throw invalid(
      `A conta nº ${stored.numero} paga o que a venda gera de comissão. Para mudar o valor, mude a comissão dos itens ou use "Recalcular comissão" no pedido.`,
      "contas.valor",
    );
  if (stored.origem === SOLD && !isSame("valor", stored, next))
    throw invalid(
      `A conta nº ${stored.numero} é o preço de uma carta de crédito e mantém o valor. Exclua a carta e emita outra.`,
      "contas.valor",
    );
  const paid = toCents(stored.valor) - debtOn(stored).open;
  if (toCents(next.valor) < paid) throw invalid("O valor não pode ser menor do que o que já foi pago.", "contas.valor");
  const { heldBy, gathers } = titleSourceFacts(stored.origem);
  if ((heldBy || gathers) && !isSameCurrency(stored.tipoMoeda, next.tipoMoeda))
    throw invalid(
      `A conta nº ${stored.numero} ${gathers ? "reúne outras" : "veio de uma venda"} e mantém a moeda.`,
      "contas.tipoMoeda",
    );
  // A title with payments keeps its currency, and one that was paid with a customer's credit keeps its person.
  const booked = (stored.pagamentos ?? []).filter(isBooked);
  if (booked.length && !isSameCurrency(stored.tipoMoeda, next.tipoMoeda))
    throw invalid(`A conta nº ${stored.numero} tem pagamentos e mantém a moeda.`, "contas.tipoMoeda");
  const isOnCredit = (payment: PagamentoJson) =>
    payment.cartaCreditoId || (!payment.movimentoCaixaId && paidWith(context, payment)?.usarCarteiraCashback);
  if (booked.some((payment) => !isReturn(payment) && isOnCredit(payment)) && !isSame("pessoaId", stored, next))
    throw invalid(
      `A conta nº ${stored.numero} foi paga com crédito de ${stored.pessoaNome}. Cancele esse pagamento antes de mudar a pessoa.`,
      "contas.pessoaId",
    );
  if (stored.faturaId && moved.length)
    throw invalid(`A conta nº ${stored.numero} ${replacementText(context, stored)}.`);
  const isRebilled = stored.boletoUrl && moved.some(([member]) => member !== "pessoaId");
  return context.transaction(() => {
    const kept = keepTitle(
      context,
      { ...next, tipo: stored.tipo, ...(isRebilled && withoutBoleto), ...plannedTerms(stored, next, reach) },
      stored,
      // Who corrects what somebody had typed corrects its month as well.
      { isCorrection: !stored.origem },
    );
    followSale(context, kept);
    tellLowered(context, [stored], [kept]);
    return kept;
  });
}

/** Members that say how a series goes on. They hold for all of it, whichever title they are changed in. */
const rhythm = ["periodicidade", "periodicidadeQuantidade", "periodicidadeIndeterminada"] as const;

const changedRhythm = (before: ContasJson, next: ContasJson) =>
  rhythm.filter((member) => (before[member] || "") !== (next[member] || ""));

/** What changes in a title of the series if it goes on in another way. A series that had reached its end can continue from its last title. */
function newRhythm(context: Context, before: ContasJson, next: ContasJson, title: ContasJson): ContasJson {
  const members = changedRhythm(before, next);
  if (!members.length) return {};
  return {
    ...Object.fromEntries(members.map((member) => [member, next[member]])),
    periodicidadeProximaGerada:
      title.periodicidadeProximaGerada && (!isLastOne(title) || laterOnes(context, title).length > 0),
  };
}

/**
 * Changes the later titles of the same series, too. The next ones are made from the last of them, so that paid titles, and those that a user has
 * changed alone, get the new amount and due date as their plan.
 */
function changeLater(context: Context, before: ContasJson, title: ContasJson, reach?: AlcanceJson): void {
  const isRow = reach === "ESTA_E_SEGUINTES";
  const hasNewAmount = isRow && !isSame("valor", before, title);
  const hasNewDay = isRow && !isSame("vencimento", before, title);
  if (!hasNewAmount && !hasNewDay && !changedRhythm(before, title).length) return;
  const { valor, tipoMoeda, periodicidadeDiaBase, periodicidadeOrdem = 1 } = title;
  const plannedAmount = (one: ContasJson) => toCents(one.valorPrevisto || one.valor);
  for (const later of laterOnes(context, before)) {
    const next = { ...later, ...newRhythm(context, before, title, later) };
    const isClosed = later.situacao !== "PENDENTE";
    if (hasNewAmount && plannedAmount(later) === plannedAmount(before))
      Object.assign(next, isClosed || later.valorPrevisto ? { valorPrevisto: valor } : { valor, tipoMoeda });
    if (hasNewDay) {
      let due = dayOf(title.vencimento!);
      for (let order = periodicidadeOrdem; order < later.periodicidadeOrdem!; order++)
        due = nextDue(due, before.periodicidade!, periodicidadeDiaBase);
      next[isClosed || later.vencimentoPrevisto ? "vencimentoPrevisto" : "vencimento"] = startOf(due);
      next.periodicidadeDiaBase = periodicidadeDiaBase;
    }
    naming(capital(titleLabel(later)), () => updateTitle(context, later, next, reach));
  }
}

rule(ContasService.method.update, ({ id = "", contas = {}, updateMask, alcance }, context) =>
  context.transaction(() => {
    const stored = readTitle(context, id || contas.id || "", "altera");
    const next = changed(ContasSchema, stored, contas, updateMask);
    demandSettling(context, next, stored);
    const isRowMoved = alcance === "ESTA_E_SEGUINTES" && next.vencimento && !isSame("vencimento", stored, next);
    const going = {
      ...newRhythm(context, stored, next, stored),
      ...(isRowMoved && { periodicidadeDiaBase: Number(dayOf(next.vencimento!).slice(8, 10)) }),
    };
    const kept = updateTitle(context, stored, { ...next, ...going }, alcance);
    changeLater(context, stored, kept, alcance);
    return { contas: withBoletoFault(context, kept) };
  }),
);

rule(ContasService.method.delete, ({ id = "", hard }, context) => {
  const title = readTitle(context, id, "exclui");
  if (replacedBy(context, title).length)
    throw invalid(`A conta nº ${title.numero} reúne outras. Cancele-a, e elas ficam em aberto de novo.`);
  if (title.origemId && title.situacao !== "CANCELADO")
    throw invalid(`A conta nº ${title.numero} veio de outro documento. Cancele o documento, e a conta acompanha.`);
  // A document that is taken back later needs to know what was cancelled before.
  return context.transaction(() => {
    removeTitle(context, title, hard && !title.origemId && !title.mudancas?.length);
    tellLowered(context, [title]);
    return { id };
  });
});

/** Refuses to cancel or delete the price of a sold credit letter, which could still be used. */
function demandNoLetter(context: Context, { numero, tipo, origem, origemId = "" }: ContasJson): void {
  const letter = origem === SOLD && tipo === "rec" ? context.records(CartaCreditoSchema).find(origemId) : undefined;
  if (letter && letter.situacao !== "CANCELADA")
    throw invalid(
      `A conta nº ${numero} é o preço da carta de crédito nº ${letter.numero}. Exclua a carta, e a conta acompanha.`,
    );
}

/** Later titles of the same series, also paid and cancelled ones. */
const laterOnes = (context: Context, { id, periodicidadeInicioId, periodicidadeOrdem = 1 }: ContasJson): ContasJson[] =>
  titles(context)
    .list({ match: { periodicidadeInicioId: periodicidadeInicioId || id } })
    .filter((other) => Number(other.periodicidadeOrdem) > periodicidadeOrdem);

/** Cancels what is open after this title. No title is made after one that was paid ahead. */
function endSeries(context: Context, title: ContasJson, reason: string): void {
  for (const later of laterOnes(context, title))
    if (later.situacao === "PENDENTE") cancelTitle(context, later, reason);
    else if (!later.periodicidadeProximaGerada)
      keepTitle(context, { ...later, periodicidadeProximaGerada: true }, later);
}

rule(ContasService.method.cancelar, ({ id = "", motivo = "", seguintes }, context) => {
  const reason = motivo.trim();
  if (reason.length < 15) throw invalid("Motivo de cancelamento deve ter entre 15 e 120 caracteres", "motivo");
  return context.transaction(() => {
    // Titles that this one had replaced are open again.
    const wanted = readTitle(context, id, "cancelamento");
    demandNoLetter(context, wanted);
    if (isRecurring(wanted) && wanted.situacao === "PENDENTE") {
      if (seguintes) endSeries(context, wanted, reason);
      else skipOne(context, wanted);
    }
    const title = titles(context).get(id);
    const parts = replacedBy(context, title);
    const contas = cancelTitle(context, title, reason);
    tellLowered(
      context,
      [title],
      parts.map((part) => titles(context).get(part.id!)),
    );
    if (title.situacao !== "CANCELADO") keepRest(context, title);
    for (const one of parts.length ? parts : [contas]) followSale(context, titles(context).get(one.id!));
    return { contas };
  });
});

rule(ContasService.method.clone, ({ id = "" }, context) => {
  const title = readTitle(context, id, "consulta");
  demandTitleRight(context, title.tipo, "cria");
  const { createdAt: _1, updatedAt: _2, parcela: _3, parcelas: _4, numDocumento: _5, ...copy } = own(title);
  // It is stored before somebody has given it its own day: by that of the first one, it would pay itself in the night.
  const isAhead = dayOf(title.vencimento ?? startOf(today())) > today();
  const [contas] = createTitles(context, {
    ...copy,
    previsaoPagamento: undefined,
    // Remove a chart account that groups others by now, since it can't have postings.
    ...(groupsOthers(context, copy.planoContaId) && { planoContaId: "", planoContaNome: "" }),
    tipo: title.tipo,
    baixaAutomatica:
      isAhead && copy.baixaAutomatica && context.can(`${titleKinds[kindOf(title.tipo)].permission}.baixa`),
    vencimento: title.vencimento ?? startOf(today()),
  });
  return { result: "Conta clonada", contas };
});

// --- Payments

const proofKinds: [extension: string, type: string, isKind: (bytes: Buffer) => boolean][] = [
  ["pdf", "application/pdf", (bytes) => bytes.subarray(0, 5).toString("latin1") === "%PDF-"],
  ["png", "image/png", (bytes) => bytes.subarray(1, 4).toString("latin1") === "PNG"],
  ["jpg", "image/jpeg", (bytes) => bytes[0] === 0xff && bytes[1] === 0xd8],
];

/** Stores the proof of payment as a file. */
function keepProof(
  context: Context,
  titleId: string,
  { base64 = "", ...proof }: ComprovanteJson,
  stored: ComprovanteJson = {},
): ComprovanteJson {
  const linkExterno = /^https?:\/\//i.test(proof.linkExterno ?? "") ? proof.linkExterno : "";
  if (!base64) return { ...stored, linkExterno };
  const content = base64.replace(/^data:[^,]*,/, "");
  const bytes = Buffer.from(content, "base64");
  const kind = proofKinds.find(([, , isKind]) => isKind(bytes));
  if (!kind) throw invalid("O comprovante deve ser um PDF, um JPG ou um PNG.", "base64");
  const [extension, contentType] = kind;
  const nomeArquivo = proof.nomeArquivo || `comprovante.${extension}`;
  const file = storeFile(context, {
    fileName: nomeArquivo,
    contentType,
    base64Content: content,
    pathTable: "contas",
    ownerId: titleId,
    ownerResource: "contas",
  });
  return { urlDownload: file.link, linkExterno, nomeArquivo, extensaoArquivo: extension };
}

/** The members of a payment that a user can set. */
function typed({
  id,
  formaPagamentoId,
  formaPagamentoNome,
  caixaId,
  cartaCreditoId,
  valor,
  dataHora,
  obs,
}: PagamentoJson): PagamentoJson {
  return {
    id: id || newId(),
    formaPagamentoId,
    formaPagamentoNome,
    caixaId,
    cartaCreditoId: cartaCreditoId?.trim(),
    valor,
    dataHora,
    obs,
  };
}

/**
 * Refuses an earlier day for money that is handed over now, if less would be owed on that day: fine and interest would be left
 * to whoever receives it. Cash has today's date in any case: drawers of other days are counted, and none would miss it. Money
 * that came by the bank has the bank's day.
 */
function demandTodaysDebt(context: Context, title: ContasJson, { formaPagamentoId, dataHora }: PagamentoJson): void {
  const day = dayOf(dataHora ?? new Date());
  const { tipoPagamento = "" } = methodOf(context, formaPagamentoId) ?? {};
  if (title.tipo !== "rec" || context.can(`${titleKinds.rec.permission}.altera`)) return;
  if (givesChange(tipoPagamento) && day < today())
    throw forbidden(
      "Dinheiro entra no caixa com a data de hoje. Para lançar o de outro dia, peça a quem altera contas a receber.",
      `${titleKinds.rec.permission}.altera`,
    );
  const isHandedOver = !["PIX", "BOLETO"].includes(tipoPagamento);
  if (!isHandedOver || debtOn(title, day).total >= debtOn(title).total) return;
  throw forbidden(
    `Hoje a dívida é de ${formataDinheiro(fromCents(debtOn(title).total), title.tipoMoeda)}, com multa e juros. Receba com a data de hoje, ou peça a quem altera contas a receber.`,
    `${titleKinds.rec.permission}.altera`,
  );
}

/**
 * A payment with the bank's day leaves out the fine and interest since, which the customer may have paid in cash: whoever releases
 * refunds reads how much it was.
 */
function tellLetOff(context: Context, before: ContasJson, after: ContasJson, { valor, dataHora }: PagamentoJson): void {
  const { id, tipo, numero, pessoaNome } = after;
  if (tipo !== "rec" || !dataHora || dayOf(dataHora) >= today()) return;
  const letOff = debtOn(before).total - toCents(valor) - debtOn(after).total;
  tellTakenBack(context, {
    what: `Conta nº ${numero}${pessoaNome ? ` de ${pessoaNome}` : ""}: multa e juros, com pagamento de ${dayText(dayOf(dataHora))}`,
    amount: toCents(inReais(after, fromCents(letOff))),
    actionUrl: `/contas-receber?id=${id}`,
    isUsual: true,
  });
}

/** A supplier's boleto that is paid whole, though goods of it went back: he owes these now. */
function withReturned(context: Context, title: ContasJson, paid: Cents, day: string): ContasJson {
  const beyond = title.tipo === "pag" ? paid - debtOn(title, day).total : 0;
  return beyond > 0 && beyond === returnedOff(context, title) ? oweReturned(context, title) : title;
}

rule(ContasService.method.addPagamento, ({ id = "", pagamento = {}, withdrawnBefore }, context) => {
  readTitle(context, id, "baixa");
  if (!pagamento.formaPagamentoId && !pagamento.cartaCreditoId)
    throw invalid("Escolha a forma de pagamento.", "pagamento.formaPagamentoId");
  demandTodaysDebt(context, titles(context).get(id), pagamento);
  return context.transaction(() => {
    const day = dayOf(pagamento.dataHora ?? new Date());
    const known = titles(context).get(id);
    const stored = withReturned(context, known, toCents(pagamento.valor), day);
    // Whoever pays a boleto whole, though goods of it went back, has taken nothing off it.
    const isLess = withdrawnBefore ?? (stored === known ? undefined : false);
    const comprovante =
      pagamento.comprovante?.base64 || pagamento.comprovante?.linkExterno
        ? keepProof(context, id, pagamento.comprovante)
        : undefined;
    const { total, daysLate } = debtOn(stored, day);
    // For an overdue title, accept more than the calculated debt as the other side's interest; otherwise it is a typing error.
    const isWhole = toCents(pagamento.valorJuros) > 0 && daysLate > 0 && toCents(pagamento.valor) > total;
    const wanted: Payment = { ...typed(pagamento), comprovante, situacao: "LANCADO", isWhole };
    askForWithdrawals(context, [[stored, wanted]], isLess);
    const { title, payment } = payBill(context, stored, wanted, isLess);
    moveBackToMistake(context, payment.movimentoCaixaId);
    tellLetOff(context, stored, title, payment);
    tellWithoutMoney(context, title, payment);
    return { contas: withBoletoFault(context, title), pagamento: payment };
  });
});

const REFUND = "financeiro.contas_receber.estorno";

/** Where refunds need approval, so does taking back a customer's payment: whoever had received it could keep the money. */
function demandRefund(context: Context, title: ContasJson, paymentId: string): void {
  const payment = paymentOf(title, paymentId);
  if (title.tipo !== "rec" || !payment || !isBooked(payment)) return;
  if (context.can(`${titleKinds.rec.permission}.altera`) || !salesSettings(context).estornoPagamentoExigeLiberacao)
    return;
  demandApproval(context, {
    type: REFUND,
    recordId: title.id!,
    reason: `Estornar o pagamento de ${formataDinheiro(payment.valor, title.tipoMoeda)} da conta nº ${title.numero} precisa de liberação.`,
    scope: { valor: Number(payment.valor), parte: payment.id },
  });
}

defineApproval({
  type: REFUND,
  record: ContasSchema,
  measured: true,
  describe(id, context) {
    const title = titles(context).get(id);
    return {
      recordLabel: `Conta nº ${title.numero}`,
      recordRoute: `${titleKinds.rec.path}?id=${id}`,
      recordFields: [
        { label: "Cliente", value: title.pessoaNome ?? "" },
        { label: "Descrição", value: title.descricao ?? "" },
        { label: "Valor", value: formataDinheiro(title.valor, title.tipoMoeda) },
      ],
    };
  },
});

/** Cancels a payment. Without a release nobody knows whether a customer got his money back. */
function takeBack(context: Context, title: ContasJson, paymentId: string, reason: string, more = {}): ContasJson {
  demandRefund(context, title, paymentId);
  const payment = paymentOf(title, paymentId) ?? {};
  const { valor, tipoPagamento, situacao = "" } = payment;
  const isCash = givesChange(tipoPagamento);
  const isTyped = situacao === "LANCADO" && paymentTypeFacts(tipoPagamento).bringsMoney;
  const isTold = title.tipo === "rec" && situacao !== "CANCELADO" && (isCash || isTyped);
  return context.transaction(() => {
    if (isTold && !salesSettings(context).estornoPagamentoExigeLiberacao)
      tellTakenBack(context, {
        what: `Conta nº ${title.numero}${title.pessoaNome ? ` de ${title.pessoaNome}` : ""}: pagamento ${isCash ? "em dinheiro " : ""}cancelado`,
        amount: toCents(valor),
        actionUrl: `/contas-receber?id=${title.id}`,
        isUsual: true,
      });
    if (isSetOff(payment)) takeBackSetOff(context, payment, reason);
    const cancelled = cancelPayment(context, title.id!, paymentId, reason, more);
    moveBackToMistake(context, payment.movimentoCaixaId);
    if (title.tipo === "pag" && payment.movimentoCaixaId) withdrawAgain(context, payment);
    return cancelled;
  });
}

function changePayment(
  context: Context,
  title: ContasJson,
  paymentId: string,
  change: (payment: PagamentoJson) => PagamentoJson,
): ContasJson {
  const wanted = paymentOf(title, paymentId);
  if (!wanted) throw invalid("Este pagamento não existe mais. Abra a conta de novo.", "pagamentoId");
  return keepTitle(
    context,
    { ...title, pagamentos: title.pagamentos!.map((payment) => (payment === wanted ? change(payment) : payment)) },
    title,
  );
}

rule(ContasService.method.updatePagamento, ({ id = "", pagamentoId = "", pagamento = {} }, context) => {
  const title = readTitle(context, id, "baixa");
  const answer = (contas: ContasJson) => ({
    contas,
    pagamento: paymentOf(contas, pagamentoId),
  });
  if (pagamento.situacao === "CANCELADO") {
    const reason = pagamento.motivoCancelamento?.trim() ?? "";
    if (!reason) throw invalid("Informe o motivo do cancelamento.", "pagamento.motivoCancelamento");
    const isOver = (one: ContasJson) => paymentOf(one, pagamentoId)?.situacao === "CANCELADO";
    if (isOver(title)) demandOwnWork(context, ContasSchema, id, isOver, "Este pagamento já foi cancelado");
    const payment = paymentOf(title, pagamentoId);
    if (payment && isReturn(payment) && !isSetOff(payment))
      throw invalid(
        `"${payment.formaPagamentoNome || "Abatimento"}" não é um pagamento: veio de uma devolução ou de uma nota. Cancele-a, e a conta volta ao valor de antes.`,
      );
    return answer(takeBack(context, title, pagamentoId, reason));
  }
  // A booked payment can only change its notes and its proof.
  return answer(
    changePayment(context, title, pagamentoId, (payment) => ({
      ...payment,
      obs: pagamento.obs,
      ...(pagamento.comprovante && { comprovante: keepProof(context, id, pagamento.comprovante, payment.comprovante) }),
    })),
  );
});

rule(ContasService.method.deletePagamento, ({ id = "", pagamentoId = "" }, context) => {
  const title = readTitle(context, id, "baixa");
  const payment = paymentOf(title, pagamentoId);
  if (payment && isBooked(payment) && payment.situacao !== "LANCADO")
    throw invalid("Este pagamento veio de uma venda ou do banco. Cancele-o, com o motivo.");
  return { contas: takeBack(context, title, pagamentoId, "Excluído", { remove: true }) };
});

rule(ContasService.method.atualizaComprovante, ({ id = "", pagamentoId = "", base64 = "" }, context) => {
  const title = readTitle(context, id, "baixa");
  if (!base64) throw invalid("Escolha o arquivo do comprovante.", "base64");
  return {
    contas: changePayment(context, title, pagamentoId, (payment) => ({
      ...payment,
      comprovante: keepProof(context, id, { base64 }, payment.comprovante),
    })),
  };
});
