/** Boletos: issued, sent to the bank in a file, and settled by the bank's files. */
import {
  BoletoSchema,
  BoletoService,
  RemessaSchema,
  type BoletoJson,
  type BoletoSituacaoJson,
} from "#schema/boleto/boleto_pb.js";
import { CarteiraSchema, CarteiraService, type CarteiraJson } from "#schema/carteira/carteira_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { makeBoleto } from "../../../src/core/brazil/boleto.ts";
import { companyName } from "../../../src/core/config/companyName.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { isEmail, onlyNumber } from "../../../src/core/format/text.ts";
import { exchange, isForeign } from "../../../src/core/money/currencies.ts";
import { dayOf, dayText, startOf, today } from "../../../src/core/money/days.ts";
import { addDays, daysBetween, type Day } from "../../../src/core/money/dueDates.ts";
import { fromCents, percentOf, sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { canCarryBoleto } from "../../../src/modules/titles/shared/kinds.ts";
import { noteNumber } from "../../../src/modules/purchasing/shared/orderRules.ts";
import { isCompany } from "../../../src/modules/people/shared/stateRegistration.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { between, fold } from "../../core/filter.ts";
import { guardRecords, showOthers } from "../../core/guards.ts";
import type { MailFile } from "../../core/outbox.ts";
import { definePage, demoPage } from "../../core/pages.ts";
import { restoresOneDefault } from "../../core/restoring.ts";
import { path, rule } from "../../core/rules.ts";
import { isStanding } from "../cash/shared/movements.ts";
import {
  GROUP_DAYS,
  isBoleto,
  lines as statementLines,
  movementsOfLine,
  withoutLines,
} from "../cash/shared/statementLines.ts";
import { mostOf } from "../cash/shared/sums.ts";
import { openSaleOf } from "../orders/shared/openSaleOf.ts";
import { saleOfTitle } from "../orders/shared/saleOfTitle.ts";
import { debtsOfSale } from "../orders/shared/saleTitles.ts";
import { debtOn, hasOnlineBoleto, isBooked, owedToday, paidInReais, withoutDiscount } from "../titles/shared/debt.ts";
import { contentsOf, gatherTitles, MERGE } from "../titles/shared/gather.ts";
import { send } from "../messages/shared/sending.ts";
import { JUST_NOW } from "../messages/shared/sentBefore.ts";
import { billingMail } from "../people/shared/contacts.ts";
import { payerNow } from "../people/shared/corrections.ts";
import { sellLetter } from "../titles/shared/soldLetters.ts";
import { withSuccessors } from "../titles/shared/successors.ts";
import {
  bookPayment,
  cancelPayment,
  keepTitle,
  makeTitles,
  titleLabel,
  titles,
  toPay,
  type Payment,
} from "../titles/shared/titles.ts";
import { readRemittance, readReturn, remittance, returned, written, type ReturnLine } from "./bankFiles.ts";
import { boletoFile, discountText, printBoletos } from "./shared/slips.ts";
import { discountOf, isRight, openStates as open, whyOutdated } from "./shared/validity.ts";

const boletos = (context: Context) => context.records(BoletoSchema);
const wallets = (context: Context) => context.records(CarteiraSchema);
const files = (context: Context) => context.records(RemessaSchema);
// The comma expression runs the permission check first and then yields an empty list, so reading
// remittance files needs the right to view boletos.
guardRecords(RemessaSchema, (context) => (context.demand("financeiro.boletos.consulta"), []));

/**
 * Writes a new state and its history entry in one update. `more` may change other fields, but
 * `situacao` and `historico` come last and win over it. Callers also pass the present state again,
 * just to add a line to the history.
 */
function inState(
  context: Context,
  boleto: BoletoJson,
  situacao: BoletoSituacaoJson,
  descricao: string,
  more: BoletoJson = {},
): BoletoJson {
  // Entries are appended and the old ones stay, because `paymentsOf` counts the PAGO entries and
  // `justSent` searches for the mail entries. A caller without a user is recorded as "Banco".
  const historico = [
    ...(boleto.historico ?? []),
    { dataHora: new Date().toISOString(), situacao, descricao, userName: context.caller.user?.name ?? "Banco" },
  ];
  return boletos(context).update(boleto.id!, { ...boleto, ...more, situacao, historico });
}

/** Marks a cancelled boleto to be reported to the bank, if the bank knows it. */
const untold = ({ remessaId }: BoletoJson): BoletoJson => ({ baixaPendente: Boolean(remessaId) });

/** Cancels boletos. */
function writeOff(context: Context, found: readonly BoletoJson[]): void {
  // Looks just at open boletos that belong to a title; one that stands for itself has no title
  // that could outdate it. A title that is not found goes to `whyOutdated` as an empty object, so
  // that case is decided there too.
  for (const boleto of found) {
    if (!boleto.contaId || !open.includes(boleto.situacao!)) continue;
    const why = whyOutdated(boleto, titles(context).find(boleto.contaId) ?? {});
    // The reason becomes the history text. A boleto that was in no remittance is closed without a
    // message to the bank.
    if (why) inState(context, boleto, "BAIXADO", why, untold(boleto));
  }
}
/**
 * Callers run this before they read open boletos, so that they do not work on ones whose title has
 * changed since.
 */
const settle = (context: Context) =>
  context.transaction(() => writeOff(context, boletos(context).list({ match: { situacao: open } })));

// --- Wallets

function kept(context: Context, wallet: CarteiraJson = {}): CarteiraJson {
  // Pads to three digits: "1" becomes "001". Longer codes stay as they are and fail the pattern
  // below, and "000" is what remains of a code without digits.
  const banco = onlyNumber(wallet.banco).padStart(3, "0");
  if (!/^\d{3}$/.test(banco) || banco === "000")
    throw invalid("Informe o código do banco, com três dígitos.", "carteira.banco");
  // A new default takes the mark from the others, so that `walletFor` finds one default. A wallet
  // without an id differs from all stored ones, so a new default clears each marked wallet.
  if (wallet.padrao)
    for (const other of wallets(context).list())
      if (other.padrao && other.id !== wallet.id) wallets(context).update(other.id!, { ...other, padrao: false });
  // The wallet itself is not stored here; both rules below have to use the returned copy, or the
  // padded bank code is lost.
  return { ...wallet, banco };
}
restoresOneDefault(CarteiraSchema, "padrao");
// Users without the permission see only the names of wallets, to choose one in forms.
showOthers(CarteiraSchema, {
  permissions: ["financeiro.carteira.consulta"],
  members: ["id", "nome", "padrao", "inativa"],
});

// The other wallets lose their default mark in the same transaction as the creation, so a failing
// creation leaves the former default in place.
rule(CarteiraService.method.create, ({ carteira }, context, generic) =>
  context.transaction(() => generic({ carteira: kept(context, carteira) })),
);

/** Refuses a step after which nobody could tell the bank of the wallet's boletos any more. */
function demandSettled(context: Context, carteiraId: string, remedy: string): void {
  // Settling first closes outdated boletos. That may satisfy the first check below and yet trip
  // the second, because a closed boleto that the bank knows is then waiting to be reported.
  settle(context);
  if (boletos(context).exists({ match: { carteiraId, situacao: open } }))
    throw invalid(`Esta carteira tem boletos em aberto. ${remedy}`);
  if (boletos(context).exists({ match: { carteiraId, baixaPendente: true } }))
    throw invalid("O banco ainda não sabe de boletos baixados desta carteira. Gere antes a remessa dela.");
}

/** Where customers pay the boletos that they have: it is in their numbers. */
const placeOf = ({ banco, agencia, conta, convenio, numero }: CarteiraJson): string =>
  [banco, agencia, conta, convenio, numero].map((part) => Number(onlyNumber(part))).join();

// The place is compared as numbers, so "0123" and "123" are the same agency. Name or terms can be
// changed at will, while a new account requires that no boleto is open or unreported. A refusal
// leaves the transaction and takes the generic update with it.
rule(CarteiraService.method.update, (request, context, generic) =>
  context.transaction(() => {
    // Has to be read before `generic` applies the request, or there would be nothing to compare
    // with.
    const before = placeOf(wallets(context).get(request.id || request.carteira?.id || ""));
    const { carteira = {} } = generic(request);
    // Checks the wallet that `generic` returns, not the one in the request.
    const next = kept(context, carteira);
    if (placeOf(next) !== before)
      demandSettled(
        context,
        next.id!,
        "Para outro banco ou conta, cadastre outra carteira e marque esta como inativa; se os dados estavam errados, cancele antes os boletos.",
      );
    // Written once more because `kept` may have padded the bank code.
    return { carteira: wallets(context).update(next.id!, next) };
  }),
);
rule(CarteiraService.method.delete, ({ id = "" }, context, generic) => {
  // The advice is to make the wallet inactive, which keeps it for its old boletos while
  // `walletFor` no longer offers it for new ones.
  demandSettled(context, id, "Marque-a como inativa.");
  return generic({ id });
});

/**
 * Chooses the wallet for new boletos: the one asked for, else the default, else the sole active
 * one. With two active wallets and no default the user has to choose.
 */
function walletFor(context: Context, id = ""): CarteiraJson {
  const usable = wallets(context)
    .list()
    .filter(({ inativa }) => !inativa);
  // An id that is not among the active wallets does not fall back on the default, so a boleto is
  // not issued for another account than the one chosen.
  const wallet = id
    ? usable.find((candidate) => candidate.id === id)
    : (usable.find(({ padrao }) => padrao) ?? (usable.length === 1 ? usable[0] : undefined));
  if (wallet) return wallet;
  throw invalid(
    usable.length ? "Escolha a carteira de cobrança." : "Cadastre uma carteira de cobrança para emitir boletos.",
    "carteiraId",
  );
}

// --- Issuing

type LateTerms = Pick<BoletoJson, "jurosMesPercentual" | "multaPercentual">;

/** Interest and fine of a boleto: those of the title, else those of the wallet. */
function lateTerms(
  title: ContasJson,
  { jurosMesPercentual, multaPercentual }: CarteiraJson,
  isOverdue: boolean,
): LateTerms {
  // Boletos keep their terms as percentages, so amounts in money are converted: 0.50 a day on a
  // title of 1,000 is 0.05 percent a day. `valor` is the divisor and must not be zero.
  const [valor, inPercent] = [Number(title.valor), (amount = 0) => (Number(amount) / valor) * 100];
  // The kinds of fine add up. A title of 1,000 with `multaPercentual` 2 and `multaDiaValor` 10
  // gets 2 + 0 + 1 = 3 percent.
  const fine =
    Number(title.multaPercentual ?? 0) + Number(title.multaDiaPercentual ?? 0) + inPercent(title.multaDiaValor);
  // A daily amount wins over a daily percentage, and either of them wins over the monthly
  // percentage.
  const daily = inPercent(title.jurosDiaValor) || Number(title.jurosDiaPercentual ?? 0);
  // A month counts as 30 days, so 0.05 percent a day becomes 1.5 percent a month. `paidAsAsked`
  // divides by 30 again, and the two must agree.
  const interest = daily * 30 || Number(title.jurosMesPercentual ?? 0);
  // The wallet's terms apply just where the title has neither fine nor interest. If it has one of
  // them, the other stays zero and is not filled in from the wallet.
  if (!fine && !interest) return { jurosMesPercentual, multaPercentual };
  // Once overdue, the fine is part of the amount already.
  return { jurosMesPercentual: interest, multaPercentual: isOverdue ? 0 : fine };
}

/**
 * Creates the boleto with its number, barcode and first history entry. `more` brings the amount,
 * payer and due date, which is required, and may replace the wallet's fine and interest. Number,
 * state and bank are set after it and cannot be replaced.
 */
function issue(context: Context, wallet: CarteiraJson, more: BoletoJson): BoletoJson {
  // The numbering runs across the wallets, as no condition is given. `proximoNumero` can push it
  // forward but not back: with 120 next and 5000 in the wallet, the boleto gets 5000.
  const numero = Math.max(boletos(context).nextNumber("numero", {}), wallet.proximoNumero ?? 0);
  // 5000 becomes 000000005000. `takeEntry` looks boletos up by this exact text, so the width has
  // to stay the same.
  const nossoNumero = String(numero).padStart(12, "0");
  // Cuts from the left or pads with zeros: with length 4, "12345" becomes "2345" and "12" becomes
  // "0012". Together with the twelve digits of the number that makes 6 + 12 + 4 + 3 = 25, the
  // length of a barcode's free field.
  const digits = (text = "", length = 0) => onlyNumber(text).slice(-length).padStart(length, "0");
  const day = dayOf(more.vencimento!);
  // The amount and the due day are part of the barcode, so neither can be changed on the stored
  // boleto without making a new one.
  const { barcode, line } = makeBoleto(
    wallet.banco!,
    day,
    toCents(more.valor),
    `${digits(wallet.convenio, 6)}${nossoNumero}${digits(wallet.agencia, 4)}${digits(wallet.numero, 3)}`,
  );
  return boletos(context).create({
    jurosMesPercentual: wallet.jurosMesPercentual,
    multaPercentual: wallet.multaPercentual,
    ...more,
    numero,
    nossoNumero,
    situacao: "EMITIDO",
    carteiraId: wallet.id,
    carteiraNome: wallet.nome,
    banco: wallet.banco,
    emissao: new Date().toISOString(),
    linhaDigitavel: line,
    codigoBarras: barcode,
    historico: [
      { dataHora: new Date().toISOString(), situacao: "EMITIDO", descricao: "Emitido", userName: context.user.name },
    ],
  });
}

/** The customer owes the boleto's fine and interest whichever way he pays, unless his debt has terms of its own. Those that were late before stay. */
function keepTerms(context: Context, title: ContasJson, { jurosMesPercentual, multaPercentual }: LateTerms): void {
  const own = [title.multaPercentual, title.multaDiaPercentual, title.multaDiaValor, title.jurosMesPercentual];
  // Undefined and zero both count as no terms.
  const hasOwn = [...own, title.jurosDiaPercentual, title.jurosDiaValor].some(Number);
  // A title that is already late keeps what it has, and nothing is written if the boleto charges
  // neither fine nor interest.
  if (hasOwn || dayOf(title.vencimento!) < today() || !(Number(jurosMesPercentual) || Number(multaPercentual))) return;
  keepTitle(context, { ...title, jurosMesPercentual, multaPercentual }, title);
}

/**
 * Returns the open boleto of a title or issues a new one. The order matters: outdated boletos are
 * closed, then one that is still open is returned, and just without such a one is another made.
 * Callers wrap it in a transaction, so a refusal also undoes the changed title.
 */
function forTitle(context: Context, wallet: CarteiraJson, title: ContasJson): BoletoJson {
  if (!canCarryBoleto(title))
    throw invalid(`Não há boleto para ${titleLabel(title)}: só contas a receber em aberto, sem cartão nem cheque.`);
  // A function, because the list is read twice: before the write-off and again after it, when
  // states may have changed.
  const own = () => boletos(context).list({ match: { contaId: title.id, situacao: open } });
  writeOff(context, own());
  const [known] = own();
  // A repeated request gets the same boleto. One that was paid does not cover what is still owed.
  if (known) return known;
  // Two boletos for one debt would let the customer pay it twice.
  if (hasOnlineBoleto(title))
    throw invalid(`Não há outro boleto para ${titleLabel(title)}: o link do que ela tem está na conta.`);
  const due = dayOf(title.vencimento!);
  // A late title gets today as the boleto's due day. If it was due on the 5th and the boleto is
  // issued on the 12th, it falls due on the 12th and the amount is reckoned for that day. `day >
  // due` then tells `lateTerms` that the title is overdue.
  const day = due < today() ? today() : due;
  const terms = lateTerms(title, wallet, day > due);
  keepTerms(context, title, terms);
  // The amount is stored without the discount, which `discountOf` adds in fields of its own, so
  // that whoever misses it owes the full amount. For a foreign currency the rate is kept too,
  // because `pay` converts the received money by it.
  return issue(context, wallet, {
    origem: "CONTAS_RECEBER",
    contaId: title.id,
    ...payerNow(context, title),
    valor: fromCents(toPay(withoutDiscount(title), day)),
    ...discountOf(title, today()),
    ...(isForeign(title.tipoMoeda) && { cotacaoMoeda: title.cotacaoMoeda }),
    vencimento: startOf(day),
    ...terms,
    descricao: (title.descricao || `Conta nº ${title.numero}`).slice(0, 200),
  });
}

// Issues boletos for many titles, each in a transaction of its own, so that one refused title does
// not undo the others. The answer holds the boletos beside the messages of the refusals.
rule(BoletoService.method.gerar, ({ carteiraId, contaIds = [] }, context) => {
  if (!contaIds.length) throw invalid("Escolha as contas.", "contaIds");
  if (contaIds.length > 500) throw invalid("Emita no máximo 500 boletos de uma vez.", "contaIds");
  // Found once before the loop, so a missing wallet refuses the whole request instead of showing
  // up as a problem of each title.
  const wallet = walletFor(context, carteiraId);
  const boletoList: BoletoJson[] = [];
  const problemas: string[] = [];
  // The set drops repeated ids, so a title chosen twice is handled once.
  for (const id of new Set(contaIds)) {
    try {
      boletoList.push(context.transaction(() => forTitle(context, wallet, titles(context).get(id))));
    } catch (failure) {
      // A `Refusal` carries a message for the user; other failures must not be hidden among the
      // problems.
      if (!(failure instanceof Refusal)) throw failure;
      problemas.push(failure.message);
    }
  }
  return { boletoList, problemas };
});

/** What the payer owes already, if it is just this amount: one debt, or all of them together. */
function owedAlready(context: Context, pessoaId: string, amount: Cents): ContasJson[] {
  // Sorted by due date, so that of several debts of the same amount the first in that order is
  // proposed. This `open` is a list of titles and hides the imported list of states.
  const open = titles(context)
    .list({ match: { tipo: "rec", situacao: "PENDENTE", pessoaId }, orderBy: [{ fieldName: "vencimento" }] })
    .filter(canCarryBoleto);
  // Measures the list in two ways, by what is owed today and by the plain open amount, since the
  // user may have typed either. The two are not mixed within one sum.
  const isAmount = (list: readonly ContasJson[]) =>
    [owedToday, ({ valorAberto }: ContasJson) => toCents(valorAberto)].some(
      (owed) => list.reduce((total, title) => total + owed(title), 0) === amount,
    );
  const one = open.find((title) => isAmount([title]));
  // With debts of 100, 200 and 300, an amount of 300 finds the third one, 600 finds all three
  // together, and 500 finds nothing, because smaller groups are not tried.
  return one ? [one] : open.length > 1 && isAmount(open) ? open : [];
}

/** Looked through for what a payer owes for others. */
const MOST_OTHERS = 300;

/** What others owe by one payment method, if a company pays most of that at once, as a union does for its members. */
function owedByMembers(context: Context, payer: PersonJson, amount: Cents): readonly ContasJson[] {
  // For a person the search ends here, before a query over other customers' titles.
  if (!isCompany(payer)) return [];
  const open = titles(context).list({
    match: { tipo: "rec", situacao: "PENDENTE" },
    orderBy: [{ fieldName: "vencimento" }],
    limit: MOST_OTHERS,
  });
  // Titles without a payment method cannot be grouped and drop out. The list is reversed, so
  // `mostOf` gets the later due dates first.
  const sold = open
    .filter((title) => title.formaPagamentoPadrao?.formaPagamentoId && canCarryBoleto(title))
    .toReversed();
  // In each payment method `mostOf` picks titles for the amount, and the first pick that spans
  // more than one customer is taken. Debts of a single customer do not look like a payment for
  // members.
  return (
    [...Map.groupBy(sold, (title) => title.formaPagamentoPadrao!.formaPagamentoId).values()]
      .map((own) => mostOf(amount, own, ({ valorAberto }) => toCents(valorAberto)))
      .find((own) => new Set(own.map(({ pessoaId }) => pessoaId)).size > 1) ?? []
  );
}

/** Paying a boleto that stands for itself settles no debt: the customer would go on owing what he has paid. */
function askWhetherOwed(name = "", debts: readonly ContasJson[]): Refusal {
  // The cast relies on the caller, which has checked that there is at least one debt. Its details
  // appear just in the message for a single debt.
  const [{ descricao, numero, vencimento }] = debts as [ContasJson];
  const owed = formataDinheiro(sum(debts.map((title) => fromCents(owedToday(title)))));
  // This refusal is a question. The client answers it by sending the request again with
  // `mesmaDivida` true or false.
  return new Refusal(
    409,
    "MESMO_DINHEIRO",
    debts.length > 1
      ? `${name} já deve ${owed}, em ${debts.length} contas. O boleto é delas? Elas viram uma conta só.`
      : `${name} já deve ${owed}: "${descricao || `Conta nº ${numero}`}", que vence em ${dayText(dayOf(vencimento!))}. O boleto é desta conta?`,
  );
}

function gathered(context: Context, debts: readonly ContasJson[]): ContasJson {
  // One debt is used as it is. Several become one title first, since a boleto holds just one
  // `contaId`, and that needs the permissions to change receivables and to create them.
  if (debts.length === 1) return debts[0]!;
  context.demand("financeiro.contas_receber.altera");
  context.demand("financeiro.contas_receber.cria");
  return gatherTitles(context, debts, { ...contentsOf(debts), origem: MERGE });
}

// Issues a boleto for an amount typed by hand, after looking for a debt that it may stand for.
// `mesmaDivida` has three states: undefined searches and asks, true goes on with the debts found,
// false skips the searches. The customer's titles come first, then his open sale, then debts of
// other customers, and the first find ends the search.
rule(
  BoletoService.method.gerarAvulso,
  ({ carteiraId, pessoaId = "", valor = 0, vencimento, descricao = "", mesmaDivida }, context) => {
    const person = context.records(PersonSchema).find(pessoaId);
    if (!person) throw invalid("Escolha quem paga.", "pessoaId");
    if (!vencimento || dayOf(vencimento) < today()) throw invalid("O vencimento não pode ter passado.", "vencimento");
    const debts = mesmaDivida === false ? [] : owedAlready(context, pessoaId, toCents(valor));
    if (debts.length) {
      if (!mesmaDivida) throw askWhetherOwed(person.name, debts);
      // Merging and issuing share a transaction, so a refused boleto leaves no merged title
      // behind.
      return context.transaction(() => ({
        boleto: forTitle(context, walletFor(context, carteiraId), gathered(context, debts)),
      }));
    }
    const sale = mesmaDivida === false ? undefined : openSaleOf(context, pessoaId, toCents(valor), dayOf(vencimento));
    // Here a yes cannot be carried out: the sale needs a payment on credit first, from which
    // boletos can then be made. The next check asks the question if there was no answer yet.
    if (sale && mesmaDivida)
      throw invalid(
        `Nada foi emitido. Em ${documentLabel(sale)}, lance um pagamento a prazo e use "Gerar boletos": pago o boleto, nada fica em aberto.`,
      );
    if (sale)
      throw new Refusal(
        409,
        "MESMO_DINHEIRO",
        `${person.name} já deve ${formataDinheiro(sale.divida)}: ${documentLabel(sale)}. O boleto é desta venda?`,
      );
    const members = mesmaDivida === false ? [] : owedByMembers(context, person, toCents(valor));
    // These titles belong to other customers, so a yes is refused here too, with the steps that
    // lead to one title in the payer's name.
    if (members.length && mesmaDivida)
      throw invalid(
        `Nada foi emitido. Nestas contas, troque o cliente por ${person.name}, mescle-as e gere o boleto da nova conta: pago o boleto, nada fica em aberto.`,
      );
    if (members.length)
      throw new Refusal(
        409,
        "MESMO_DINHEIRO",
        `${formataDinheiro(valor)} já estão em aberto em ${members.length} contas de "${members[0]!.formaPagamentoPadrao!.formaPagamentoNome}", de outros clientes. O boleto é delas?`,
      );
    // Reached if the user said yes and nothing is found, as when the debt was paid between the
    // question and the answer. A boleto made now would settle no debt.
    if (mesmaDivida) throw invalid(`${person.name} não deve mais este valor. Confira as contas dele.`);
    // Without a `contaId`, `writeOff` passes this boleto over, and `pay` makes a title for it once
    // the money comes.
    const boleto = context.transaction(() =>
      issue(context, walletFor(context, carteiraId), {
        origem: "AVULSO",
        pessoaId,
        pessoaNome: person.name,
        pessoaCpfCnpj: person.cpfCnpj,
        valor: fromCents(toCents(valor)),
        vencimento: startOf(dayOf(vencimento)),
        descricao: descricao.trim(),
      }),
    );
    return { boleto };
  },
);

rule(BoletoService.method.list, (request, context, generic) => {
  // Without this the list would show boletos as open whose titles were paid or changed meanwhile.
  settle(context);
  const { filter = {} } = request;
  return generic({
    ...request,
    filter: {
      ...filter,
      orderBy: filter.orderBy?.length ? filter.orderBy : [{ fieldName: "numero", direction: "DESC" }],
    },
  });
});
rule(BoletoService.method.listarPorContas, ({ contaIds = [] }, context) => {
  // Read before and after the write-off, because that changes states. Without ids it answers an
  // empty list and does not query at all.
  const own = () =>
    contaIds.length
      ? boletos(context).list({ match: { contaId: contaIds }, orderBy: [{ fieldName: "numero", direction: "DESC" }] })
      : [];
  context.transaction(() => writeOff(context, own()));
  return { boletoList: own() };
});

rule(BoletoService.method.cancelar, ({ id = "", motivo = "" }, context) =>
  context.transaction(() => {
    const boleto = boletos(context).get(id);
    // A repeated request gets the same answer and adds no second entry to the history.
    if (boleto.situacao === "CANCELADO") return { boleto };
    if (!open.includes(boleto.situacao!)) throw invalid("Só boletos em aberto podem ser cancelados.");
    if (!motivo.trim()) throw invalid("Informe o motivo.", "motivo");
    // `untold` marks the boleto for the next remittance if it was in one before, so that the bank
    // stops collecting it.
    return {
      boleto: inState(context, boleto, "CANCELADO", motivo.trim(), { motivo: motivo.trim(), ...untold(boleto) }),
    };
  }),
);

// --- On paper, and to the customer

function stillOpen(context: Context, ids: readonly string[]): BoletoJson[] {
  // Reads, writes off and reads again, since the copies in `found` still have the old state.
  // Boletos that are no longer open drop out without a message.
  const found = ids.map((id) => boletos(context).get(id));
  context.transaction(() => writeOff(context, found));
  return ids.map((id) => boletos(context).get(id)).filter(({ situacao }) => open.includes(situacao!));
}

function payable(context: Context, ids: readonly string[]): BoletoJson[] {
  // Repeated ids would print or mail the same boleto twice. It is enough if one of the chosen
  // boletos is still open.
  const chosen = stillOpen(context, [...new Set(ids)]);
  if (!chosen.length) throw invalid("Escolha boletos em aberto: os outros ninguém mais deve pagar.", "ids");
  return chosen;
}

rule(BoletoService.method.imprimir, async ({ ids = [] }, context) => ({
  response: await printBoletos(context, payable(context, ids)),
}));

/** Boletos with their PDF. Whoever pays while it is drawn gets none for what he has paid. */
async function drawn(context: Context, group: readonly BoletoJson[]): Promise<[BoletoJson[], MailFile?]> {
  // Draws until nothing has changed during the drawing. If one of three boletos is paid meanwhile,
  // the other two are drawn again. The list shrinks with each further round, so the loop ends, and
  // with none left there is no file.
  for (let own = stillOpen(context, idsOf(group)); own.length;) {
    const file = await boletoFile(context, own);
    const now = stillOpen(context, idsOf(own));
    if (now.length === own.length) return [own, file];
    own = now;
  }
  return [[]];
}
const idsOf = (list: readonly BoletoJson[]): string[] => list.map(({ id }) => id!);

/** The colleague who has sent all of these boletos to the same address a moment ago, from the same list. */
function justSent(context: Context, group: readonly BoletoJson[], to: string): string | undefined {
  // ISO times in UTC sort as text, so they can be compared with `dataHora` directly.
  const since = new Date(Date.now() - JUST_NOW).toISOString();
  const senders = group.map(
    ({ historico = [] }) =>
      historico.findLast(({ descricao, dataHora = "" }) => descricao === sentTo(to) && dataHora >= since)?.userName,
  );
  // Names a sender just if somebody other than the present user has sent each of the boletos, so
  // users may repeat their own mail. If there were several senders, the first is named.
  return senders.every((name) => name && name !== context.user.name) ? senders[0] : undefined;
}
/**
 * `enviar` writes this text into the history and `justSent` compares it exactly, so other wording
 * would hide mails sent just before the change.
 */
const sentTo = (to: string) => `Enviado para ${to}`;

// Sends one mail per payer, or a single one with all boletos if an address was typed. `enviados`
// counts mails, not boletos, and each group that gets none leaves a message in `problemas`.
rule(BoletoService.method.enviar, async ({ ids = [], email = "" }, context) => {
  const typed = email.trim();
  if (typed && !isEmail(typed)) throw invalid("Informe um e-mail válido.", "email");
  const chosen = payable(context, ids);
  const org = context.orgs.get(context.orgId);
  const result = { enviados: 0, problemas: [] as string[] };
  // A boleto without a payer id forms a group by its own id, so those of different unknown payers
  // do not end up in one mail.
  const groups = typed ? [chosen] : [...Map.groupBy(chosen, ({ pessoaId, id }) => pessoaId || id).values()];
  for (const group of groups) {
    const { pessoaId, pessoaNome = "" } = group[0]!;
    const to = typed || billingMail(context.records(PersonSchema).find(pessoaId ?? ""));
    if (!to) {
      result.problemas.push(`${pessoaNome} está sem e-mail no cadastro.`);
      continue;
    }
    const [own, file] = await drawn(context, group);
    if (!file) {
      result.problemas.push(`${pessoaNome} não precisa mais pagar: nada foi enviado.`);
      continue;
    }
    const lines = own.map(
      (boleto) =>
        `<p>${formataDinheiro(boleto.valor)}, vence em ${dayText(dayOf(boleto.vencimento!))}. ${discountText(boleto)}<br>${boleto.linhaDigitavel}</p>`,
    );
    // The slow drawing is over by now, and nothing in here awaits. The check for a colleague's
    // mail, the sending and the history entries succeed or fail together.
    context.transaction(() => {
      // A colleague may have sent them while they were drawn.
      const present = own.map(({ id }) => boletos(context).get(id!));
      const sender = justSent(context, present, to);
      // Leaves just the transaction's callback; the loop goes on with the next payer.
      if (sender) return void result.problemas.push(`${sender} acabou de enviar para ${to}.`);
      send(
        context,
        [
          {
            channel: "CHANNEL_EMAIL",
            type: "MESSAGE_TYPE_NOTICE",
            participantIds: [to],
            title: `${own.length === 1 ? "Boleto" : "Boletos"} de ${companyName(org)}`,
            content: `<p>Olá! ${own.length === 1 ? "Segue o boleto" : "Seguem os boletos"} para pagamento.</p>${lines.join("")}`,
            documentId: own[0]!.contaId || own[0]!.id,
          },
        ],
        undefined,
        [file],
      );
      // The state stays as it is and the history grows by the entry that `justSent` looks for.
      // `present` was read after the drawing, so changes made meanwhile are not overwritten.
      for (const boleto of present) inState(context, boleto, boleto.situacao!, sentTo(to));
      result.enviados++;
    });
  }
  return result;
});

// --- To the bank: each boleto stands in one file

rule(BoletoService.method.gerarRemessa, ({ carteiraId }, context) =>
  context.transaction(() => {
    // Comes before the lists are read: an outdated boleto that the bank does not know stays out of
    // the file, and one that it knows joins those to be ended.
    settle(context);
    // Inactive wallets are allowed: the bank still has to hear of their boletos.
    const wallet = carteiraId ? wallets(context).get(carteiraId) : walletFor(context);
    // The refreshed payer is stored too, because `inState` below writes these copies back.
    const waiting = boletos(context)
      .list({ match: { carteiraId: wallet.id, situacao: "EMITIDO" }, orderBy: [{ fieldName: "numero" }] })
      // Send the payer's present CPF or CNPJ, since the bank shows the debt to its owner.
      .map((boleto) => ({ ...boleto, ...payerNow(context, boleto) }));
    // Boletos closed here of which the bank has not heard yet. Their state stays, and just the
    // flag is cleared once the file asks for their end.
    const ended = boletos(context).list({
      match: { carteiraId: wallet.id, baixaPendente: true },
      orderBy: [{ fieldName: "numero" }],
    });
    if (!waiting.length && !ended.length)
      throw new Refusal(409, "SEM_BOLETOS", "Nenhum boleto desta carteira espera por uma remessa.");
    const numero = files(context).nextNumber("numero", {});
    const org = context.orgs.find(context.orgId);
    const lines = remittance(wallet, org?.name ?? "", numero, waiting, ended, today());
    // `quantidade` counts both lists but `valor` adds up just the new boletos: five new and two
    // ended ones give 7 and the sum of the five. The number is padded, so file 12 ends in
    // _0012.REM.
    const remessa = files(context).create({
      numero,
      carteiraId: wallet.id,
      carteiraNome: wallet.nome,
      nome: `REMESSA_${wallet.banco}_${today().replaceAll("-", "")}_${String(numero).padStart(4, "0")}.REM`,
      quantidade: waiting.length + ended.length,
      valor: sum(waiting.map(({ valor }) => valor)),
      createdAt: new Date().toISOString(),
      userName: context.user.name,
      conteudo: written(lines),
    });
    // Leaving EMITIDO keeps these boletos out of the next file. `remessaId` is what later tells
    // `untold` that the bank knows them.
    for (const boleto of waiting)
      inState(context, boleto, "REMESSA_GERADA", `Na remessa ${numero}`, {
        remessaId: remessa.id,
        remessaNumero: numero,
      });
    // Clearing the flag keeps the request from being repeated in the next file and lets
    // `demandSettled` pass.
    for (const boleto of ended)
      inState(context, boleto, boleto.situacao!, `Baixa pedida na remessa ${numero}`, { baixaPendente: false });
    return { remessa };
  }),
);
rule(BoletoService.method.getRemessa, ({ id = "" }, context) => ({ remessa: files(context).get(id) }));
// Lists the newest hundred without their content, which `getRemessa` delivers for a single file.
rule(BoletoService.method.listRemessas, ({ carteiraId }, context) => ({
  remessas: files(context)
    .list({
      match: { ...(carteiraId && { carteiraId }) },
      orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
      limit: 100,
    })
    .map(({ conteudo: _, ...remessa }) => remessa),
}));

// --- From the bank: a file that is read twice changes nothing

/**
 * The part of a payment that settles the title by the bank's reckoning: its interest, rounded by the day, may differ from ours,
 * and it lets a discount off on the working day after the last one too. 0 if the payment does not settle the whole debt.
 */
function paidAsAsked(boleto: BoletoJson, title: ContasJson, day: Day, paid: Cents): Cents {
  const due = dayOf(boleto.vencimento!);
  // With a foreign currency, or a boleto that no longer agrees with its title, the sums cannot be
  // compared, and `pay` distributes the money in the ordinary way.
  if (boleto.cotacaoMoeda || !isRight(boleto, title)) return 0;
  const value = toCents(boleto.valor);
  // In cents, a boleto of 10,000 with a discount of 500 is settled by exactly 9,500, whatever the
  // day.
  if (boleto.descontoValor && paid === value - toCents(boleto.descontoValor)) return paid;
  // Up to the due day there is no fine or interest to differ about.
  if (day <= due) return 0;
  const { total, daysLate } = debtOn(title, day);
  // Allows one cent less for each day of delay. If 10,350 cents are owed ten days late on a boleto
  // of 10,000, then 10,340 still settles it and 10,339 does not.
  if (paid < value || paid < total - daysLate) return 0;
  // Interest is a share of the month: 3 percent for ten days is 3 × 10 / 30 = 1 percent.
  const interest = (Number(boleto.jurosMesPercentual ?? 0) * daysBetween(due, day)) / 30;
  // With that 1 percent and a fine of 2 percent, a boleto of 10,000 cents asks for 10,300. The
  // higher of this and the title's own total counts.
  const asked = Math.max(total, value + percentOf(value, Number(boleto.multaPercentual ?? 0) + interest));
  // A surplus of up to one cent a day is taken as rounding and booked with the debt. Beyond that
  // just the asked sum is returned, and `pay` credits the rest.
  return paid - asked > daysLate ? asked : paid;
}

/** What the customer owes instead, where his sale was changed after the boleto had left. */
function owedInstead(context: Context, title: ContasJson): ContasJson[] {
  // For a title that is not cancelled, or has no sale, the empty list leaves `order` undefined. Of
  // the sale's debts those of the same payer count.
  const [order] = (title.situacao === "CANCELADO" && saleOfTitle(context, title)) || [];
  return order ? debtsOfSale(context, order).filter(({ pessoaId }) => pessoaId === title.pessoaId) : [];
}

/** Whether the company had given the debt up, though the customer has kept what he bought: his money is no credit. */
function isGivenUp(context: Context, title: ContasJson): boolean {
  // True if the title is cancelled while its sale is still closed and the payment in that sale
  // still effective. `pay` then makes a new title for the money.
  const [order, payment] = (title.situacao === "CANCELADO" && saleOfTitle(context, title)) || [];
  return order?.situacao === "FECHADO" && payment !== undefined && isEffective(payment);
}

/**
 * `pay` writes this text and `paymentsOf` searches for it. With other wording, payments booked
 * before would not be counted, and a return file read again would book them twice.
 */
const paidOn = (day: Day) => `Pago em ${dayText(day)}`;
/** How many payments of that day are booked, or of any. */
const paymentsOf = ({ historico = [] }: BoletoJson, day?: Day): number =>
  historico.filter(({ situacao, descricao }) => situacao === "PAGO" && (!day || descricao === paidOn(day))).length;

/** What a statement calls money that the customer has sent beside his boleto. */
const SENT = /\b(pix|ted|doc|transf\w*)\b/i;

/** Whether the bank's statement was read before, and this very money has paid the debt from there. */
function isOnStatement(context: Context, debts: readonly ContasJson[], day: Day, paid: Cents): boolean {
  return debts
    .flatMap(({ pagamentos = [] }) => pagamentos)
    .some((payment) => {
      if (!isBooked(payment) || toCents(payment.valor) !== paid) return false;
      // The payment's id carries that of the statement line: extrato-abc1 leads to the line abc1.
      // Payments with other ids lead to no line and do not count.
      const line = statementLines(context).find(/^extrato-(\w+)/.exec(payment.id ?? "")?.[1] ?? "");
      // The line may lie up to GROUP_DAYS before or after the payment. A transfer such as a Pix of
      // the same amount is other money, unless the line also reads as a boleto.
      return (
        line !== undefined &&
        Math.abs(daysBetween(day, dayOf(line.data!))) <= GROUP_DAYS &&
        (!SENT.test(line.descricao ?? "") || isBoleto(line.descricao))
      );
    });
}

/**
 * Takes the money of this boleto from another debt: many owe the same each month, and the statement, which names nobody, may have been read first.
 * Debts whose own boletos the bank says to be paid keep theirs. Answers what has to be known of that.
 */
function takeFromOthers(
  context: Context,
  { contaId, numero, pessoaNome, carteiraId = "" }: BoletoJson,
  { day, paid }: ReturnLine,
  paidNow: ReadonlySet<number>,
): string {
  // A wallet without a cash account leaves this undefined, and the searches below then cover the
  // accounts together.
  const caixaId = wallets(context).find(carteiraId)?.contaCaixaId;
  const valor = fromCents(paid);
  const [from, until] = [startOf(day), startOf(addDays(day, GROUP_DAYS))];
  // Banks credit a boleto on that day or after the weekend.
  const { CONCILIADO: matched = [], PENDENTE: waiting = [] } = Object.groupBy(
    statementLines(context)
      .list({
        match: { valor, ...(caixaId && { caixaId }) },
        conditions: between("data", from, until),
        orderBy: [{ fieldName: "data" }],
      })
      .filter(({ descricao }) => isBoleto(descricao)),
    ({ situacao = "" }) => situacao,
  );
  // Its own line may still wait there, beside those of others that this file has paid.
  const booked = context.records(MovimentoCaixaSchema).list({
    match: { valor, source: "TITULO", ...(caixaId && { caixa: caixaId }) },
    conditions: between("createdAt", from, until),
  });
  // If more lines wait than there are booked movements without a line, one of them can be this
  // boleto's own, and no other debt has to give up money. Two waiting lines and one such movement
  // stop here; one of each goes on.
  if (waiting.length > withoutLines(context, booked.filter(isStanding)).length) return "";
  for (const line of matched) {
    // Just a line with a single movement, made by a title, can be moved; one that covers several
    // is left alone.
    const [movement, ...more] = movementsOfLine(line).map((id) => context.records(MovimentoCaixaSchema).find(id));
    const other = movement?.source === "TITULO" && !more.length ? titles(context).find(movement.sourceId!) : undefined;
    const payment = other?.pagamentos?.find((one) => isBooked(one) && one.id?.startsWith(`extrato-${line.id}`));
    // The boleto's own title is no other debt. Invoiced or imported titles and those with a
    // `boletoUrl` keep their payment.
    if (!other || !payment || other.id === contaId || other.faturaId || other.importadaEm || other.boletoUrl) continue;
    const names = (name = "") => fold(line.descricao ?? "").includes(fold(name).split(" ")[0]!);
    // A line that names the other customer, by the first word of his name, and not this payer
    // shows whose money it is.
    if (names(other.pessoaNome) && !names(pessoaNome)) continue;
    // `paidNow` holds plain numbers, so the padded text is converted first. A debt whose boleto is
    // paid, before or by this same file, has its own claim on the money.
    const isPaid = ({ situacao, nossoNumero }: BoletoJson) => situacao === "PAGO" || paidNow.has(Number(nossoNumero));
    if (
      boletos(context)
        .list({ match: { contaId: other.id } })
        .some(isPaid)
    )
      continue;
    cancelPayment(context, other.id!, payment.id!, `O banco recebeu o boleto nº ${numero}`, { never: true });
    // The first fitting line ends the search. The match rests on amount, day and name, so the
    // message names both debts for people to check.
    return `${formataDinheiro(fromCents(paid))} do extrato são do boleto nº ${numero}, de ${pessoaNome}. A conta nº ${other.numero}, de ${other.pessoaNome}, está em aberto de novo: confira o boleto dela.`;
  }
  return "";
}

/**
 * How much of a boleto's money is booked already, because somebody typed since that it was paid, or it was planned so. Payments of
 * just this amount are the bank's from then on, and stand for no other boleto. If the bank tells another one, such as less a
 * discount, or quite another day, by which its statement would not find the money, that counts in their place.
 */
function takeTyped(
  context: Context,
  { emissao = "" }: BoletoJson,
  debts: readonly ContasJson[],
  { day, paid }: ReturnLine,
): Cents {
  // `found` and `isNear` change while the list is built, so the order of `debts` decides which
  // payments still count once the amount is reached.
  let found = 0;
  let isNear = true;
  const typed = debts.flatMap((title) =>
    (title.pagamentos ?? []).flatMap((payment) => {
      const { id = "", situacao, tipoPagamento, createdAt = "", dataHora = "" } = payment;
      // Planned payments count, and booked ones just with an id that begins with auto-. What `pay`
      // itself has booked begins with boleto and stays out.
      const isTyped = situacao === "LANCADO" || (isBooked(payment) && id.startsWith("auto-"));
      // A payment entered or dated before the boleto was issued cannot be its money.
      const isSince = createdAt >= emissao && dayOf(dataHora) >= dayOf(emissao);
      if (found >= paid || !isTyped || !isSince || tipoPagamento !== "BOLETO") return [];
      const cents = toCents(paidInReais(title, payment));
      found += cents;
      // One payment dated too far away spoils the match for the whole group.
      isNear &&= Math.abs(daysBetween(day, dayOf(dataHora))) < GROUP_DAYS;
      return { title, id, cents };
    }),
  );
  // For 100 received, typed payments of 60 and 40 near that day are kept. A single one of 60 is
  // cancelled, and the 100 are booked anew by `pay`.
  const isSame = isNear && found === paid;
  for (const { title, id, cents } of typed) {
    // On an invoiced title the typed payment is not cancelled but confirmed, even if the sums
    // differ.
    if (!isSame && !title.faturaId) {
      cancelPayment(context, title.id!, id, "O banco informou outro pagamento");
      found -= cents;
      continue;
    }
    // Read afresh, because an earlier round may have changed the same title, and the older copy
    // would undo that.
    const stored = titles(context).get(title.id!);
    const pagamentos = stored.pagamentos!.map((one) => (one.id === id ? { ...one, situacao: "EFETIVADO" } : one));
    keepTitle(context, { ...stored, pagamentos }, stored);
  }
  // Capped, so that the remainder in `pay` does not become negative.
  return Math.min(found, paid);
}

/**
 * Books one payment and answers what people should know of it, or an empty text. The boleto is
 * marked as paid first. Then money that a statement or a person has already booked is left out,
 * the rest goes to the open debts by due date, and what remains becomes a credit.
 */
function pay(context: Context, boleto: BoletoJson, line: ReturnLine, paidNow: ReadonlySet<number>): string {
  const { day, paid } = line;
  const wallet = wallets(context).find(boleto.carteiraId!);
  // Counted before `inState` adds the new PAGO entry, so the first payment finds 0.
  const former = paymentsOf(boleto);
  // The first payment's id begins with boleto- and the second one's with boleto2-, so they do not
  // collide. A past day is booked at noon, UTC−3, which is the same calendar day in UTC.
  const payment = {
    id: `boleto${former ? former + 1 : ""}-${boleto.id}`,
    situacao: "EFETIVADO" as const,
    tipoPagamento: "BOLETO",
    formaPagamentoNome: "Boleto",
    caixaId: wallet?.contaCaixaId,
    wallet: wallet && { walletId: wallet.id, walletNome: wallet.nome },
    dataHora: day >= today() ? new Date().toISOString() : `${day}T12:00:00-03:00`,
  };
  let title = boleto.contaId ? titles(context).find(boleto.contaId) : undefined;
  // Makes a title over just what was paid, so that the money has something to settle. If the
  // boleto names a title that is gone, none is made: the list of debts stays empty and the money
  // goes to `creditRest`.
  if (!boleto.contaId || (title && isGivenUp(context, title))) {
    const { pessoaId, pessoaNome, pessoaCpfCnpj, vencimento, numero, descricao } = boleto;
    [title] = makeTitles(context, { tipo: "rec", origem: "BOLETO", origemId: boleto.id! }, [
      {
        key: boleto.id!,
        descricao: descricao || `Boleto nº ${numero}`,
        valor: fromCents(paid),
        vencimento: vencimento!,
        pessoaId,
        pessoaNome,
        pessoaCpfCnpj,
        tipoPagamento: "BOLETO",
      },
    ]);
  }
  // Written even if the money turns out to be booked already, because this entry is what marks the
  // payment as repeated at the next reading. A second payment adds to `valorPago`: 100 and 100
  // give 200.
  inState(context, boleto, "PAGO", paidOn(day), {
    pagoEm: startOf(day),
    valorPago: fromCents(paid + (former ? toCents(boleto.valorPago) : 0)),
    baixaPendente: false,
  });
  const rate = boleto.cotacaoMoeda || 1;
  // If the title was merged, invoiced or renegotiated since, the payment counts for its successor.
  const all = title ? withSuccessors(context, [title, ...owedInstead(context, title)]) : [];
  // Just for the first payment: a second one of the same amount could match the statement line of
  // the first and be lost.
  if (!former && isOnStatement(context, all, day, paid)) return "";
  const typed = takeTyped(context, boleto, all, line);
  if (typed === paid) return "";
  const moved = former || typed ? "" : takeFromOthers(context, boleto, line, paidNow);
  // Read again, because cancelling payments above may have opened titles that were settled.
  const debts = all
    .map(({ id }) => titles(context).get(id!))
    .filter(({ situacao }) => situacao === "PENDENTE")
    .toSorted((a, b) => a.vencimento!.localeCompare(b.vencimento!));
  const [debt] = debts;
  // Applies just if the boleto's own title is the first open debt and nothing of the money was
  // typed.
  const whole = debt && debt.id === title?.id && !typed ? paidAsAsked(boleto, debt, day, paid) : 0;
  if (whole) bookPayment(context, debt!.id!, { ...payment, valor: fromCents(whole), isWhole: true });
  let left = paid - typed - whole;
  let missing = 0;
  for (const [index, { id = "" }] of (whole ? [] : debts).entries()) {
    const debt = debtOn(titles(context).get(id), day).total;
    // The bank pays in reais, so the debt is converted by the boleto's rate. At a rate of 5, a
    // debt of 100 becomes 500, and 300 received pay 60 of it.
    const owed = exchange(debt, rate, 1);
    const part = Math.min(left, owed);
    if (part <= 0) continue;
    const valor = left >= owed ? debt : exchange(left, 1, rate);
    bookPayment(context, id, {
      ...payment,
      id: index ? `${payment.id}-${index}` : payment.id,
      // Derive the exchange rate from the received amount.
      ...(boleto.cotacaoMoeda && { cotacaoMoeda: part / valor }),
      valor: fromCents(valor),
    });
    left -= part;
    // Debts are filled in order, so just the last one that gets money can fall short. 250 on debts
    // of 100 and 200 pays the first in full and leaves 50 missing on the second.
    missing = owed - part;
  }
  // Money is left over just when the open debts are covered, so no shortage is reported with it.
  if (left > 0) return [moved, creditRest(context, boleto, payment, left)].filter(Boolean).join(" ");
  const rest = `Boleto nº ${boleto.numero}, de ${boleto.pessoaNome}: ainda faltam ${formataDinheiro(fromCents(missing))}. Gere outro boleto para o resto.`;
  return [moved, missing > 0 && rest].filter(Boolean).join(" ");
}

/** Books an overpayment, as when somebody pays twice, as the customer's credit. */
function creditRest(context: Context, boleto: BoletoJson, payment: Payment, cents: Cents): string {
  const { id, numero, pessoaId = "", pessoaNome, pessoaCpfCnpj } = boleto;
  const start = `Boleto nº ${numero}, de ${pessoaNome}: ${formataDinheiro(fromCents(cents))} pagos a mais`;
  // A credit needs a customer on record; otherwise people are told to return the money or enter it
  // in the cash account.
  if (!context.records(PersonSchema).find(pessoaId)) return `${start}. Devolva o valor, ou lance-o no caixa.`;
  const letter = sellLetter(
    context,
    {
      pessoa: { id: pessoaId, nome: pessoaNome, cpfCnpj: pessoaCpfCnpj },
      valor: fromCents(cents),
      origem: "BOLETO",
      // Each payment has a letter of its own.
      origemId: payment.id === `boleto-${id}` ? id : payment.id,
      obs: `Pago a mais no boleto nº ${numero}`,
    },
    { ...payment, id: `${payment.id}-credito` },
  );
  // Who pays one slip twice has mostly taken it for that of the next instalment.
  const next = titles(context)
    .list({ match: { tipo: "rec", situacao: "PENDENTE", pessoaId }, orderBy: [{ fieldName: "vencimento" }] })
    .find(({ faturaId }) => !faturaId);
  // The next open title is merely proposed; nothing is booked on it here, and the credit stays
  // whole until somebody decides.
  const owing = next
    ? `receba com ela a conta nº ${next.numero}, que vence em ${dayText(dayOf(next.vencimento!))}, ou exclua-a para devolver o valor`
    : "para devolvê-lo, exclua a carta";
  return `${start}. O valor está na carta de crédito nº ${letter.numero}: ${owing}.`;
}

interface Taken {
  /** The count to which the line adds, if the boleto is known. */
  was?: "registrados" | "pagos" | "rejeitados" | "baixados" | "repetidos";
  /**
   * A message for people; `lerRetorno` leaves out an empty one.
   */
  problem?: string;
}

/** Money has come: as usual, in part, at a notary's office, or after the bank had ended the boleto. */
const PAID = ["06", "07", "08", "15", "17"];

/**
 * A boleto that another system has issued before the company brought its debts here. It pays the one of this amount, day and document.
 * Where that stays in doubt, people hear what has come.
 */
function takeForeign(context: Context, bank: string, entry: ReturnLine): Taken {
  const { nossoNumero, day, paid, document, due, value = 0 } = entry;
  // For an unknown boleto just a payment has consequences; other news ends as a message.
  if (!PAID.includes(entry.occurrence) || !paid)
    return { problem: `O banco fala do boleto ${nossoNumero}, que não existe aqui.` };
  // Bank 033 and boleto 000123 give retorno-33-123-, followed by the day. The closing hyphen keeps
  // boleto 12 from matching 123, and the part without the day finds payments of other days too.
  const number = `retorno-${Number(bank)}-${Number(nossoNumero)}-`;
  const id = number + day;
  const brought = value ? titles(context).list({ match: { tipo: "rec", valor: fromCents(value) } }) : [];
  const named = brought.filter(
    ({ importadaEm, vencimento, numDocumento }) =>
      importadaEm &&
      dayOf(vencimento!) === due &&
      (!document || !numDocumento || noteNumber(numDocumento) === noteNumber(document)),
  );
  const paidBy = (start: string) =>
    named.filter(({ pagamentos = [] }) => pagamentos.some((one) => one.id?.startsWith(start)));
  // The same boleto and day were booked before, as when the file is read again.
  if (paidBy(id).length) return { was: "repetidos" };
  // What the boleto has paid before, such as a part, is its debt.
  const known = paidBy(number);
  const fitting = known.length ? known : named;
  // The statement has booked this money already, so it counts as paid without a second payment.
  if (isOnStatement(context, fitting, day, paid)) return { was: "pagos" };
  // Exactly one pending title that is not invoiced may remain. With none or several nothing is
  // booked, and people get the details.
  const [title, other] = fitting.filter(({ situacao, faturaId }) => situacao === "PENDENTE" && !faturaId);
  if (!title || other) {
    const of = [document && `documento ${document}`, value && due && `com vencimento em ${dayText(due)}`].filter(
      Boolean,
    );
    return {
      problem:
        `${formataDinheiro(fromCents(paid))} foram pagos em ${dayText(day)} pelo boleto ${nossoNumero}, que não existe aqui` +
        `${of.length ? ` (${of.join(", ")})` : ""}. Se foi emitido em outro sistema, receba a conta do cliente.`,
    };
  }
  // The wallet matters just for its cash account: the default one of that bank, else the first
  // found.
  const own = wallets(context).list({ match: { banco: bank } });
  const wallet = own.find(({ padrao }) => padrao) ?? own[0];
  bookPayment(context, title.id!, {
    ...{ id, situacao: "EFETIVADO", tipoPagamento: "BOLETO", formaPagamentoNome: "Boleto" },
    ...{ caixaId: wallet?.contaCaixaId, dataHora: `${day}T12:00:00-03:00`, valor: fromCents(paid) },
    // The other system knows which fine it has asked for.
    isWhole: paid >= value,
  });
  return { was: "pagos" };
}

/**
 * Takes over what the bank says of a boleto. `times`: the file names so many payments of it on that day, up to this one. `paidNow`: all boletos that
 * it says to be paid.
 */
function takeEntry(
  context: Context,
  bank: string,
  entry: ReturnLine,
  times: number,
  paidNow: ReadonlySet<number>,
): Taken {
  const boleto = boletos(context).list({ match: { nossoNumero: entry.nossoNumero } })[0];
  // Check the company, since another one's file, or another system, may have the same numbers.
  const isOurs =
    boleto &&
    Number(boleto.banco) === Number(bank) &&
    (entry.boletoId
      ? entry.boletoId.toUpperCase() === boleto.id!.toUpperCase()
      : !entry.value || entry.value === toCents(boleto.valor));
  // An id in the line decides alone; without one, the amount has to match if the line has any.
  // What fails this is handled like a boleto of another system.
  if (!isOurs) return takeForeign(context, bank, entry);
  const { situacao } = boleto;
  // Registration and rejection count just before the bank's first answer, so a late or repeated
  // line does not set a paid boleto back.
  const waits = situacao === "EMITIDO" || situacao === "REMESSA_GERADA";
  if (entry.occurrence === "02" && waits) {
    inState(context, boleto, "REGISTRADO", "Registrado pelo banco");
    return { was: "registrados" };
  }
  if (entry.occurrence === "03" && waits) {
    inState(context, boleto, "REJEITADO", entry.reason || "Recusado pelo banco", { motivo: entry.reason });
    return { was: "rejeitados" };
  }
  // A file that is read twice names the same payments. Whoever pays twice does so on another day, or stands twice in a file.
  if (PAID.includes(entry.occurrence) && entry.paid > 0)
    return times > paymentsOf(boleto, entry.day)
      ? { was: "pagos", problem: pay(context, boleto, entry, paidNow) }
      : { was: "repetidos" };
  // A paid or cancelled boleto keeps its state.
  if (entry.occurrence === "09" && open.includes(situacao!)) {
    inState(context, boleto, "BAIXADO", "Baixado pelo banco");
    return { was: "baixados" };
  }
  // Lines that change nothing count as repeated, also those with a code not handled above.
  return { was: "repetidos" };
}

rule(BoletoService.method.lerRetorno, ({ conteudo = "" }, context) => {
  const file = readReturn(conteudo);
  if (!file) throw invalid("Este arquivo não é um retorno de cobrança do banco.", "conteudo");
  const result = { registrados: 0, pagos: 0, rejeitados: 0, baixados: 0, repetidos: 0, problemas: [] as string[] };
  const payments = new Map<string, number>();
  const isPaid = ({ paid, occurrence }: ReturnLine) => paid > 0 && PAID.includes(occurrence);
  // Gathered before the first line is handled, because `takeFromOthers` has to know of payments
  // further down in the file.
  const paidNow = new Set(file.lines.filter(isPaid).map(({ nossoNumero }) => Number(nossoNumero)));
  for (const entry of file.lines) {
    const key = `${Number(entry.nossoNumero)} ${entry.day}`;
    // Two payments of one boleto on one day get 1 and 2. At the first reading the history holds 0
    // and then 1, so both are booked; at the second it holds 2, and both count as repeated.
    const times = (payments.get(key) ?? 0) + Number(isPaid(entry));
    payments.set(key, times);
    try {
      // One transaction per line, so a refused line becomes a problem and the others are still
      // booked.
      const { was, problem } = context.transaction(() => takeEntry(context, file.bank, entry, times, paidNow));
      if (was) result[was]++;
      if (problem) result.problemas.push(problem);
    } catch (failure) {
      if (!(failure instanceof Refusal)) throw failure;
      result.problemas.push(`Boleto ${Number(entry.nossoNumero)}: ${failure.message}`);
    }
  }
  return result;
});

// --- The bank itself, as this server plays it

const KNOWN = "gateway.BankBoleto";
/**
 * What the simulated bank remembers between requests; `value` and `paid` are in cents.
 */
interface BankBoleto {
  bank: string;
  value: number;
  name: string;
  state: "registered" | "rejected" | "paid" | "ended";
  reason: string;
  /** The day of its payment. */
  paidOn?: Day;
  paid?: Cents;
}

/** Simulates the bank: answers a return file for the remittance, with boletos paid since. */
path(
  "POST",
  "/public/banco/remessa",
  ({ conteudo, pagos = [] }, { store }) => {
    // The page sends the same remittance twice: first to register the boletos and see them, then
    // with the numbers that were paid.
    const sent = readRemittance(String(conteudo ?? ""));
    if (!sent) throw invalid("Este arquivo não é uma remessa de cobrança.");
    // Converted to numbers and back, so that leading zeros do not matter.
    const paid = new Set((pagos as unknown[]).map((number) => String(Number(number))));
    const lines = sent.boletos.map(({ boletoId, nossoNumero, isEnd, value, discount, document, name }): ReturnLine => {
      // The value is part of the key, so the same boleto with another amount is a new one to this
      // bank.
      const key = `${sent.bank}-${boletoId || nossoNumero}-${value}`;
      const known = store.get(KNOWN, "", key)?.data as unknown as BankBoleto | undefined;
      // A document without a digit from 1 to 9 is empty or just zeros, and its boleto is rejected.
      const isGood = /[1-9]/.test(document);
      // A boleto known from an earlier request keeps its state, whatever the file says of its
      // payer now.
      const before: BankBoleto = known ?? {
        bank: sent.bank,
        value,
        name,
        state: isGood ? "registered" : "rejected",
        reason: isGood ? "" : "PAGADOR SEM CPF OU CNPJ",
      };
      const isPaid = !isEnd && paid.has(String(Number(nossoNumero)));
      // Just a registered boleto changes, and an order to end it wins over a payment. Up to the
      // last discount day the payment is lower: a value of 10,000 cents with 500 off pays 9,500.
      const next: BankBoleto =
        before.state === "registered" && (isEnd || isPaid)
          ? {
              ...before,
              ...(isEnd
                ? { state: "ended" }
                : { state: "paid", paidOn: today(), paid: value - (today() <= discount.until ? discount.value : 0) }),
            }
          : before;
      store.put(KNOWN, "", { id: key, data: { ...next } });
      // A paid boleto repeats its first day of payment in later files, by which `takeEntry`
      // recognizes it as booked.
      return {
        boletoId,
        nossoNumero,
        occurrence: { registered: "02", rejected: "03", paid: "06", ended: "09" }[next.state],
        day: next.paidOn ?? today(),
        paid: next.paid ?? 0,
        reason: next.reason,
      };
    });
    // `lines` has the order of `sent.boletos`, so the index pairs them.
    return {
      nome: `RETORNO_${sent.bank}_${today().replaceAll("-", "")}.RET`,
      conteudo: written(returned(sent.bank, lines, today())),
      boletos: sent.boletos.map(({ nossoNumero, value, name }, index) => ({
        numero: Number(nossoNumero),
        valor: fromCents(value),
        nome: name,
        situacao: lines[index]!.occurrence,
      })),
    };
  },
  { public: true },
);

// Choosing a file sends it without payments and lists its boletos, where just those in state 02
// can be ticked. The button sends it again with the ticked numbers and downloads the answer. The
// file travels as base64, since the request is JSON.
definePage("/banco-remessas", () =>
  demoPage({
    title: "Banco: remessas",
    intro:
      "Este servidor faz o papel do banco. Entregue a remessa, marque o que foi pago e baixe o retorno, que a empresa lê em Boletos.",
    body: '<form class="card"><label>Arquivo de remessa <input type="file" name="arquivo" required></label><ul></ul><button>Baixar retorno</button><p role="status"></p></form>',
    style:
      ".card{margin-top:16px;padding:20px;border:1px solid var(--line);border-radius:10px;background:var(--card)} ul{padding:0;list-style:none} button{padding:10px 16px;border:0;border-radius:6px;background:var(--accent);color:var(--on);font:600 15px system-ui;cursor:pointer}",
    script: `
      const form = document.querySelector("form"), list = form.querySelector("ul"), told = form.querySelector("[role=status]");
      let conteudo = "";
      const ask = async (pagos) => { const answer = await fetch("/api/public/banco/remessa", { method: "POST", body: JSON.stringify({ conteudo, pagos }) }); const data = await answer.json(); if (!answer.ok) throw new Error(data.message); return data; };
      form.arquivo.onchange = async () => {
        list.textContent = told.textContent = "";
        const bytes = new Uint8Array(await form.arquivo.files[0].arrayBuffer());
        conteudo = btoa(String.fromCharCode(...bytes));
        try {
          for (const boleto of (await ask([])).boletos) {
            const item = document.createElement("li"), label = document.createElement("label"), box = document.createElement("input");
            box.type = "checkbox"; box.value = boleto.numero; box.checked = boleto.situacao === "06"; box.disabled = boleto.situacao !== "02";
            label.append(box, " " + boleto.numero + " · " + boleto.nome + " · R$ " + boleto.valor.toFixed(2) + ({ "03": " (recusado)", "09": " (baixado)" }[boleto.situacao] || "")); item.append(label); list.append(item);
          }
        } catch (error) { told.textContent = error.message; }
      };
      form.onsubmit = async (event) => {
        event.preventDefault();
        try {
          const data = await ask([...list.querySelectorAll("input:checked")].map((box) => box.value));
          const link = document.createElement("a"); link.href = "data:text/plain;base64," + data.conteudo; link.download = data.nome; link.click();
          told.textContent = "Retorno baixado: " + data.nome;
        } catch (error) { told.textContent = error.message; }
      };`,
  }),
);
