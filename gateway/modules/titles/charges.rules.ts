/** Boletos, payment links, and the page on which customers pay. */
import type { ChannelJson, MessageJson } from "#schema/apps/message/message_pb.js";
import { CarteiraSchema } from "#schema/carteira/carteira_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { DestinatarioCobrancaJson, SendPaymentLinkRequestJson } from "#schema/contas/operations_pb.js";
import { CobrancaService } from "#schema/contas/service_pb.js";
import { PaymentMethodSchema, type PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { barcodeOfLine } from "../../../src/core/brazil/boleto.ts";
import { companyName } from "../../../src/core/config/companyName.ts";
import { inLists } from "../../../src/core/format/lists.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, dayText, today } from "../../../src/core/money/days.ts";
import { isForeign } from "../../../src/core/money/currencies.ts";
import { fromCents } from "../../../src/core/money/money.ts";
import { billedAddress } from "../../../src/modules/people/shared/billedAddress.ts";
import { canCarryBoleto } from "../../../src/modules/titles/shared/kinds.ts";
import { isOperators } from "../../../src/modules/titles/shared/titleSources.ts";
import { drawQrcode } from "../../../src/modules/reports/shared/graphics.ts";
import type { Context } from "../../core/context.ts";
import { defineCounterpart, NoAnswer } from "../../core/counterparts.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { definePage, demoPage, followScript } from "../../core/pages.ts";
import { inPortions } from "../../core/pieces.ts";
import { path, rule } from "../../core/rules.ts";
import { approvedBy, chargeTemplate, dueBy, wordsBy } from "../messages/shared/chosenTemplate.ts";
import {
  attachedTo,
  claimAction,
  demandNotJustSent,
  jointLink,
  nextChargeId,
  recordCharge,
  thoseToCharge,
  type NewCharge,
} from "../billing/shared/charges.ts";
import { channelNamed, hasAccount, sendInTurn } from "../messages/shared/sending.ts";
import {
  BANK_PATH,
  boletoOf,
  findCharge,
  keepBoleto,
  keyIn,
  PAY_PATH,
  payAtBank,
  pixOf,
  withCheckout,
} from "./checkout.ts";
import { payableBoleto } from "../billing/shared/validity.ts";
import { creditBeside } from "./shared/creditLetters.ts";
import { debtOn, earlyOffer, hasOnlineBoleto, paidInReais, principalLeft, withoutDiscount } from "./shared/debt.ts";
import { readTitle } from "./rights.ts";
import { canBePaid, lateCharges, titleLabel, titles, toPay } from "./shared/titles.ts";
import { drawInterleaved } from "./shared/interleaved.ts";
import { gatheredParts } from "./shared/successors.ts";

// --- Boletos

const bank = defineCounterpart({
  name: "banco-boletos",
  title: "Banco (registro de boletos)",
  refusals: {
    "07": "Convênio de cobrança inválido",
    "48": "CEP do pagador inválido",
    "63": "Entrada para título já cadastrado",
  },
  // Nothing from an accepted answer is stored: geraBoleto looks at the refusal alone and keeps the
  // boleto that it made itself before asking.
  decide: ({ line }: { line: string }) => ({ line }),
});

/**
 * Picks the payment method that issues the boleto, or throws with the reason why none can be
 * picked. The caller can therefore rely on getting a method, but not on its having an agreement:
 * that is demanded just when the company has an active wallet to use instead.
 */
function issuerOf(context: Context, id: string): PaymentMethodJson {
  const issuers = context.records(PaymentMethodSchema).list({ match: { tipoPagamento: "BOLETO" } });
  // A given id must match, and one that doesn't is not replaced by another method. Without an id,
  // a sole method is taken: with one on file it is chosen, with two the choice stays open and the
  // request is refused below.
  const issuer = id ? issuers.find((method) => method.id === id) : issuers.length === 1 ? issuers[0] : undefined;
  // The first wallet that isn't inactive. It supplies the name in the message below, and without
  // one a method that lacks an agreement passes.
  const wallet = context
    .records(CarteiraSchema)
    .list()
    .find(({ inativa }) => !inativa);
  // No bank would take it: the method only says when a sale is due, and the company's agreement stands in its wallet.
  if (issuer && wallet && !issuer.integration?.convenioCobranca)
    throw invalid(
      `"${issuer.nome}" não tem convênio com um banco. Emita o boleto pela carteira ${wallet.nome}, na aba "Boletos".`,
      "formaPagamentoId",
    );
  if (issuer) return issuer;
  // Reached when no method was picked. An empty list needs a different answer from an ambiguous
  // one, since the user first has to register something.
  if (!issuers.length)
    throw invalid(
      'Cadastre uma forma de pagamento do tipo "Boleto", ou emita o boleto de uma carteira, na aba "Boletos".',
      "formaPagamentoId",
    );
  throw new Refusal(400, "BOLETO_SEM_FORMA", "Mais de uma forma de pagamento emite boleto: informe qual usar.");
}

/** Who holds two boletos of a debt may pay both. */
function demandNoOther(context: Context, title: ContasJson): void {
  // With no payable boleto, the empty object leaves numero undefined and the title passes.
  const { numero, carteiraNome } = payableBoleto(context, title) ?? {};
  if (numero)
    throw invalid(
      `Não há outro boleto para ${titleLabel(title)}: o nº ${numero}, de ${carteiraNome}, está na aba "Boletos".`,
    );
}

// Runs in three steps: check the title and make the boleto, ask the bank, then store the result.
// The bank call is awaited outside the transaction, so the title can change meanwhile, and the
// checks are repeated inside it. Nothing is written to the title before the bank has accepted.
rule(CobrancaService.method.geraBoleto, async ({ id = "", formaPagamentoId = "" }, context) => {
  const title = readTitle(context, id, "altera");
  if (!canCarryBoleto(title))
    throw invalid(`Não há boleto para ${titleLabel(title)}: só contas a receber em aberto, sem cartão nem cheque.`);
  // Asking again for a title that has its boleto gives back the same one, without a call to the
  // bank or a second line.
  if (hasOnlineBoleto(title)) return { contas: title };
  demandNoOther(context, title);
  // The method named in the request comes first, then the default one of the title. The chain uses
  // || because formaPagamentoId is an empty string when it is left out, which ?? would accept as a
  // choice.
  const method = issuerOf(context, formaPagamentoId || title.formaPagamentoPadrao?.formaPagamentoId || "");
  // Made once, before the call, so that the line the bank registers is the very line that
  // keepBoleto stores afterwards. For an overdue title boletoOf sets today as the due day, with
  // the debt of today.
  const boleto = boletoOf(title, method.integration?.convenioCobranca, method.integration?.carteiraCobranca);
  try {
    const { refused } = await bank.ask(context, boleto.barcode, { line: boleto.line });
    if (refused)
      throw new Refusal(409, "BOLETO_RECUSADO", `O banco recusou o boleto: ${refused.code} ${refused.text}.`);
  } catch (error) {
    // The 409 thrown above passes through this catch as well, and goes on unchanged by the last
    // throw. Just a missing answer becomes a 503 that invites another try.
    if (error instanceof NoAnswer)
      throw new Refusal(
        503,
        "BANCO_SEM_RESPOSTA",
        "O banco não respondeu. Tente de novo: o mesmo boleto não é registrado duas vezes.",
      );
    throw error;
  }
  return context.transaction(() => {
    // Read afresh inside the transaction, because the copy from before the bank call may be out of
    // date. From here on the code works with this one.
    const now = titles(context).get(id);
    // Look again: the title may have been paid or got its boleto while the bank was called.
    if (now.situacao !== "PENDENTE")
      throw invalid(`Não há boleto para ${titleLabel(now)}: ela não está mais em aberto.`);
    // Another request may have stored a boleto during the call. That one stands, and the one just
    // made is dropped.
    if (hasOnlineBoleto(now)) return { contas: now };
    // A boleto from a wallet may also have appeared in the meantime, so this check is repeated
    // too.
    demandNoOther(context, now);
    // Any one of the five counts as the title's own terms. The method's terms are then left out as
    // a whole, not mixed in field by field.
    const hasTerms =
      now.jurosMesPercentual || now.multaPercentual || now.jurosDiaValor || now.jurosDiaPercentual || now.multaDiaValor;
    // Add the method's fine and interest only to titles that are not overdue: the boleto was made without them.
    const takesTerms = !hasTerms && dayOf(now.vencimento!) >= today();
    // These fields are laid over the title by keepBoleto. When takesTerms is false, spreading it
    // adds nothing: a title due yesterday keeps its lack of fine and interest, while one due today
    // takes them from the method.
    const terms = {
      boletoFormaPagamentoId: method.id,
      tipoPagamento: "BOLETO",
      ...(takesTerms && lateCharges(method)),
    };
    // keepBoleto also creates the payment page if it is missing and remembers the digits of the
    // line as a key, by which findCharge later finds the title.
    return { contas: keepBoleto(context, now, boleto, terms) };
  });
});

// --- Charges

interface Parcel {
  /**
   * As read at first; write replaces it by the title with its payment page before a letter is
   * written.
   */
  title: ContasJson;
  name: string;
  /**
   * An e-mail address or a phone number, depending on the channel. It is empty if none is known,
   * which parcelFor refuses.
   */
  to: string;
}

/** The message for a title: to its own customer, unless the user typed another address. */
function parcelOf(
  context: Context,
  title: ContasJson,
  channel: ChannelJson,
  email: string,
  typed?: DestinatarioCobrancaJson,
): Parcel {
  // A title without a person, or whose person is no longer found, has no contacts; a typed address
  // can still serve it.
  const contacts = (title.pessoaId && context.records(PersonSchema).find(title.pessoaId)?.contacts) || [];
  const isMail = channel === "CHANNEL_EMAIL";
  const own = billedAddress(contacts, isMail ? "email" : "phone");
  // For e-mail, the address given for the whole request wins over the one typed for this title,
  // and that over the customer's own. Phones have no address for the whole request.
  const to = isMail ? email || typed?.email || own : typed?.telefone || own;
  return { title, name: typed?.nome || title.pessoaNome || "", to: to?.trim() ?? "" };
}

/** What is asked for, and what is let off until when. */
function askedText(list: readonly ContasJson[]): string {
  // Both sums are in cents and become reais just for the text. This one counts each title with the
  // discount that it has today.
  const now = list.reduce((total, title) => total + toPay(title), 0);
  const later = list.reduce((total, title) => total + toPay(withoutDiscount(title)), 0);
  // Titles without an offer drop out, and the earliest of the remaining days is taken, because the
  // reduced total holds only while every discount in it does. Take debts of R$ 100,00 and R$
  // 50,00, the first with R$ 10,00 off until the 10th: now is 14000, later is 15000, and the text
  // reads R$ 150,00 with R$ 140,00 until the 10th in brackets.
  const [until] = list.flatMap((title) => earlyOffer(title)?.until ?? []).sort();
  const text = formataDinheiro(fromCents(later));
  return until ? `${text} (${formataDinheiro(fromCents(now))} até ${dayText(until)})` : text;
}

/** With which text charges due by a day are sent, from which account, and whether they go without the user's own WhatsApp. */
function templateFor(context: Context, request: SendPaymentLinkRequestJson, channel: ChannelJson, dueDate: string) {
  const { channel: name, whatsappIntegrationId = "" } = request;
  // The channel picks the account field of the request. Where that gives nothing, as for WhatsApp,
  // which isn't in the map, the WhatsApp account is taken. An empty result lets the account of the
  // template step in below.
  const own =
    { CHANNEL_EMAIL: request.emailIntegrationId, CHANNEL_SMS: request.smsIntegrationId }[channel as string] ??
    whatsappIntegrationId;
  const template = chargeTemplate(context, {
    dueDate,
    channel,
    id: request.messageTemplateId,
    name: request.whatsappTemplateName,
    language: request.whatsappTemplateLanguage,
    integrationId: own,
  });
  const integrationId = own || template.integrationId;
  // E-mail needs no account named here. The channel called "whatsapp" goes by itself just when the
  // request names an account, even if the template has one; other names depend on whether the
  // account found is connected.
  const goesByItself =
    channel === "CHANNEL_EMAIL" ||
    (name === "whatsapp" ? Boolean(whatsappIntegrationId) : hasAccount(context, channel, integrationId));
  // Text for the user's own WhatsApp is no substitute for an SMS, so this channel is refused
  // instead of falling back.
  if (!goesByItself && channel === "CHANNEL_SMS")
    throw invalid("Nenhuma conta de envio de SMS está conectada.", "smsIntegrationId");
  return { template, integrationId, goesByItself };
}

/** What the history of charges keeps of one that is about to be sent. */
const chargeOf = (context: Context, { title, name, to }: Parcel, channel = ""): NewCharge => ({
  id: nextChargeId(context, title.id),
  originType: "contareceber",
  originId: title.id,
  originNumber: String(title.numero || title.numDocumento || ""),
  channel,
  value: fromCents(toPay(title)),
  dueDate: title.vencimento,
  paymentLink: title.checkoutUrl,
  contact: {
    id: title.pessoaId,
    name: name.slice(0, 80),
    documentNumber: title.pessoaCpfCnpj,
    ...(channel === "email" ? { email: to } : { phone: to }),
  },
});

/** One message for these debts, with one link; without an account that sends it, the text for the user's own WhatsApp. */
function writeLetter(
  context: Context,
  request: SendPaymentLinkRequestJson,
  channel: ChannelJson,
  letter: readonly (Parcel & { charge: NewCharge })[],
): MessageJson | { numero: string; mensagem: string } {
  // The letter must hold at least one parcel. The first one gives the name, the address and the
  // charge id for the whole message, also when several debts are joined.
  const [{ title, name, to, charge }] = letter as [(typeof letter)[0]];
  const org = context.orgs.find(context.orgId);
  const owing = letter.map((one) => one.title);
  // The earliest due date of the debts. It decides which text is chosen and is the date from which
  // the message's due day is worked out.
  const dueDate = owing.map(({ vencimento }) => vencimento!).sort()[0]!;
  const { template, integrationId, goesByItself } = templateFor(context, request, channel, dueDate);
  const credit = creditBeside(
    context,
    owing.map(({ pessoaId }) => pessoaId),
  );
  // Several debts get a joint link built on the first charge's id, a single one the link of its
  // own page. That address must exist by now, which write ensures by calling withCheckout first.
  const values = {
    "cliente.nome": name,
    "empresa.nome": companyName(org),
    "empresa.telefone": org?.telefone ?? "",
    "cobranca.valor": askedText(owing) + credit,
    "cobranca.vencimento": dayText(dayOf(dueBy(dueDate))),
    "cobranca.link": letter.length > 1 ? jointLink(context, charge.id) : title.checkoutUrl!,
  };
  const words = wordsBy(template, channel, values);
  // Nothing is sent in this case. The caller tells the two results apart by the field numero, so a
  // message must not have a field of that name.
  if (!goesByItself) return { numero: to, mensagem: words.content };
  // documentId is the first title's id. The sending step uses it to find the charge that belongs
  // to the message.
  return {
    channel,
    type: "MESSAGE_TYPE_NOTICE",
    participantIds: [to],
    ...words,
    integrationId,
    documentId: title.id,
    ...approvedBy(template),
  };
}

/** So many debts are charged in one go. */
const AT_ONCE = 20;

// Each wanted title is first checked and turned into a parcel, or into a line of falhas. The
// parcels are then written: in one transaction if they are few or go together, otherwise in
// portions with a transaction each. The answer collects the titles, the texts for the user's own
// WhatsApp and the failures from all portions.
rule(CobrancaService.method.sendPaymentLink, (request, context) => {
  const { ids = [], destinatarios = [], email = "", channel: name = "", whatsappIntegrationId } = request;
  const channel = channelNamed(context, name, whatsappIntegrationId);
  if (!channel) throw invalid("Escolha e-mail, WhatsApp ou SMS.", "channel");
  // An id given twice is charged once, and empty ids are dropped before the list is tested for
  // being empty.
  const wanted = [...new Set(ids)].filter(Boolean);
  if (!wanted.length) throw invalid("Selecione ao menos uma conta.", "ids");
  // If the same title is listed twice among the recipients, the later entry counts.
  const typed = new Map(destinatarios.map((recipient) => [recipient.contaId, recipient]));
  // Reads the title and makes every check that can stop a charge, throwing a message that names
  // the title. It writes no charge, so a large batch can run it a second time just before each
  // portion is written.
  const parcelFor = (id: string) => {
    const title = readTitle(context, id, "consulta");
    const label = titleLabel(title);
    // The label starts with a small article, which is swapped for a capital at the start of a
    // sentence: "a conta 12" becomes "A conta 12". Further down, a "d" in front makes it "da conta
    // 12".
    if (title.tipo !== "rec" || title.situacao !== "PENDENTE") throw invalid(`A${label.slice(1)} não está em aberto.`);
    if (isOperators(title)) throw invalid(`A${label.slice(1)} é da operadora do pagamento, que paga nos seus dias.`);
    const parcel = parcelOf(context, title, channel, email.trim(), typed.get(id));
    if (!parcel.to)
      throw invalid(`O cliente d${label} está sem ${channel === "CHANNEL_EMAIL" ? "e-mail" : "telefone"}.`);
    // Comes last because it needs the final address, which may be a typed one.
    demandNotJustSent(context, id, parcel.to, `A${label.slice(1)}`);
    return parcel;
  };
  const { parcels, falhas } = thoseToCharge(wanted, parcelFor);

  // This list and contasList are shared by all portions: each call of write appends to them, and
  // answer reads them at the end.
  const whatsappWeb: { numero: string; mensagem: string }[] = [];
  const contasList: ContasJson[] = [];
  // Must run inside a transaction, which both callers open. The order matters: payment page,
  // charge id, letter, sending, and at last the record, which carries the id of the message sent.
  const write = (some: readonly Parcel[]) => {
    const parts = some.map((parcel) => {
      // The page comes first because both the charge and the letter copy its address from the
      // title.
      const ready = { ...parcel, title: withCheckout(context, parcel.title) };
      return { ...ready, charge: chargeOf(context, ready, name) };
    });
    // Three titles give one letter of three parcels when they go together, and three letters of
    // one parcel otherwise.
    const letters = (request.together ? [parts] : parts.map((part) => [part])).map((letter) => ({
      letter,
      written: writeLetter(context, request, channel, letter),
    }));
    // Letters without a message are taken out here, and the others keep their order, so that the
    // results can be matched by position.
    const leaving = letters.flatMap(({ letter, written }) => ("numero" in written ? [] : { letter, written }));
    const sent = sendInTurn(
      context,
      leaving.map(({ written }) => written),
      ({ documentId }) => claimAction(context, parts.find(({ title }) => title.id === documentId)!.charge.id),
      attachedTo(context),
    );
    // Keyed by the letter itself, since positions among all letters and among those leaving can
    // differ. If the second of three isn't sent, sent[1] belongs to the third.
    const messageIds = new Map(leaving.map(({ letter }, index) => [letter, sent[index]!.id]));
    for (const { letter, written } of letters) {
      if ("numero" in written) whatsappWeb.push(written);
      // Each debt of a joint letter gets its own record with the same message id. For a text that
      // the user sends personally the id stays undefined.
      for (const { charge } of letter) recordCharge(context, { ...charge, messageId: messageIds.get(letter) });
    }
    contasList.push(...parts.map(({ title }) => title));
  };
  const answer = () => ({ contasList, whatsappWeb, falhas });
  // Debts that go together are not split, however many they are, because each portion would get a
  // message and a link of its own. Otherwise 20 parcels still fit in one transaction, and 21 go in
  // portions.
  if (request.together || parcels.length <= AT_ONCE) return context.transaction(() => (write(parcels), answer()));
  // Titles that no longer pass the checks join the failures, and the rest of the portion is
  // written.
  const tryWriting = (some: readonly Parcel[]) => {
    try {
      context.transaction(() => {
        // Meanwhile some may have been paid.
        const now = thoseToCharge(
          some.map(({ title }) => title.id!),
          parcelFor,
        );
        write(now.parcels);
        falhas.push(...now.falhas);
      });
    } catch (failure) {
      // As long as no title has been written, a refusal fails the whole request. Later on, earlier
      // portions are already stored, so the refusal is reported among the failures and the next
      // portions go on. Errors of other kinds are thrown in either case.
      if (!(failure instanceof Refusal) || !contasList.length) throw failure;
      falhas.push(failure.message);
    }
  };
  // Hundreds of them leave others room between.
  return inPortions(inLists(parcels, AT_ONCE), tryWriting, (turn) => context.transaction(turn)).then(answer);
});

// --- The public payment page. It shows nothing about the customer but this debt

path(
  "GET",
  "/public/cobranca/{conta}",
  async ({ conta }, { store }) => {
    // The key in the address decides both the company and the title, as no user is signed in here.
    // The result is also undefined for the link of a former debtor, so the page says the same as
    // for an unknown key.
    const charge = findCharge(store, String(conta));
    if (!charge) throw notFound("Esta cobrança não existe ou foi cancelada.");
    const { context, title } = charge;
    const org = context.orgs.find(context.orgId);
    const debt = debtOn(title);
    const offer = earlyOffer(title);
    // The amounts are ready-made text, as the page does no arithmetic. What doesn't apply is an
    // empty string, which the script tests to leave out the line.
    const facts = {
      empresa: companyName(org),
      descricao: title.descricao ?? "",
      // A merged, invoiced or renegotiated title is still owed, but under another link.
      situacao: title.baixadoSistema && title.situacao === "QUITADO" ? "SUBSTITUIDO" : (title.situacao ?? ""),
      vencimento: dayText(dayOf(title.vencimento!)),
      valor: formataDinheiro(fromCents(debt.total), title.tipoMoeda),
      depois: offer
        ? `com desconto, até ${dayText(offer.until)}; depois, ${formataDinheiro(fromCents(offer.later), title.tipoMoeda)}`
        : "",
      encargos:
        debt.fine + debt.interest > 0 ? formataDinheiro(fromCents(debt.fine + debt.interest), title.tipoMoeda) : "",
    };
    // A settled or cancelled title gets no codes to pay by. The script stops at the same point,
    // before it reads the fields that are added below.
    if (title.situacao !== "PENDENTE") return facts;
    // Stands ahead of the lines that call toPay, which refuses a title without an exchange rate.
    // The customer then sees a notice instead of an error.
    if (!canBePaid(title)) return { ...facts, aviso: `Para pagar, fale com ${facts.empresa}.` };
    // Filled just for a debt in foreign currency. The page then shows this as the main amount,
    // with the original value as a note.
    const emReais = isForeign(title.tipoMoeda) ? formataDinheiro(fromCents(toPay(title))) : "";
    const pix = pixOf(context, title);
    const line = title.boletoLinhaDigitavel ?? "";
    // Empty pieces drop out together with their separator: a part without a number reads
    // "Mensalidade · R$ 100,00".
    const partes = gatheredParts(context, title, principalLeft(title)).map(({ numero, descricao, valor }) =>
      [numero, descricao, formataDinheiro(valor, title.tipoMoeda)].filter(Boolean).join(" · "),
    );
    // The Pix code and the boleto line go out both as text to copy and as a drawing. The bank link
    // carries the page's key, by which the demonstration bank finds the same title.
    return {
      ...facts,
      partes,
      emReais,
      pix,
      pixSvg: pix ? (await drawQrcode(pix)).svg : "",
      linha: line,
      barrasSvg: line ? drawInterleaved(barcodeOfLine(line)) : "",
      banco: `${BANK_PATH}?conta=${keyIn(title.checkoutUrl)}`,
    };
  },
  { public: true },
);

// Accepts a page key, a Pix code or a boleto line, as findCharge recognises all three. It settles
// the whole debt through payAtBank.
path(
  "POST",
  "/public/banco",
  ({ codigo }, { store }) => {
    const code = String(codigo ?? "");
    const charge = findCharge(store, code);
    if (!charge)
      throw notFound(
        "O banco não conhece este código. A cobrança pode ter mudado ou sido cancelada: abra o link de novo.",
      );
    // Text made up of digits, spaces and dots is taken as a boleto line; a Pix code or a page key
    // has letters and counts as Pix. The way decides which payment method is booked.
    const paid = payAtBank(charge, /^[\d\s.]+$/.test(code) ? "BOLETO" : "PIX");
    // The amount told is that of the last payment in the list, converted to reais, since a title
    // may have earlier ones.
    return {
      mensagem: `${formataDinheiro(paidInReais(paid, paid.pagamentos!.at(-1)!))} pagos. A conta está quitada.`,
    };
  },
  { public: true },
);

/**
 * Shared by the payment page and the bank page. The white ground behind the QR code and the bars
 * keeps them readable for a scanner whatever the page's colours are.
 */
const style = `
  .card { margin-top: 16px; padding: 20px; border: 1px solid var(--line); border-radius: 10px; background: var(--card); }
  .value { margin: 4px 0; font-size: 32px; font-weight: 650; }
  .muted { color: var(--muted); font-size: 13px; }
  .qr svg { width: 220px; height: 220px; background: #fff; }
  .bars svg { width: 100%; height: 56px; background: #fff; }
  input, textarea { box-sizing: border-box; width: 100%; padding: 8px; border: 1px solid var(--line); border-radius: 6px; background: var(--page); color: CanvasText; font: 13px ui-monospace, monospace; }
  button { margin-top: 12px; padding: 10px 16px; border: 0; border-radius: 6px; background: var(--accent); color: var(--on); font: 600 15px system-ui; cursor: pointer; }
`;

// The script draws the whole card anew from each answer. Texts are set by textContent, so a
// description with markup shows as plain text; innerHTML is kept for the two drawings made on the
// server. The callback returns true just at its end, when the charge can still be paid, and
// undefined on the earlier exits. Without a key in the address it asks for "-", as the path needs
// a last segment.
definePage(PAY_PATH, () =>
  demoPage({
    title: "Pagamento",
    intro: "Confira o valor e escolha como pagar.",
    body: '<div id="charge" class="card" aria-live="polite">Carregando…</div>',
    style,
    script: `${followScript}
      const place = document.getElementById("charge");
      const add = (tag, text, name) => { const node = document.createElement(tag); node.textContent = text; if (name) node.className = name; place.append(node); return node; };
      const copy = (caption, text) => {
        add("p", caption, "muted");
        const field = add("textarea", text); field.readOnly = true; field.rows = 2; field.setAttribute("aria-label", caption); field.onfocus = () => field.select();
      };
      follow("/api/public/cobranca/" + encodeURIComponent(new URLSearchParams(location.search).get("conta") || "-"), (facts, isGood) => {
        place.textContent = "";
        if (!isGood) return void add("p", facts.message);
        add("strong", facts.empresa); add("p", facts.descricao, "muted");
        const closed = { QUITADO: "Esta conta está paga. Obrigado!", SUBSTITUIDO: "Esta cobrança foi substituída por outra. Peça o novo link à empresa." };
        if (facts.situacao !== "PENDENTE") return void add("p", closed[facts.situacao] ?? "Esta cobrança foi cancelada.", "value");
        add("p", facts.emReais || facts.valor, "value");
        if (facts.emReais) add("p", facts.valor + ", pela cotação da empresa", "muted");
        if (facts.aviso) return void add("p", facts.aviso);
        add("p", "Vencimento: " + facts.vencimento + (facts.encargos ? " · inclui " + facts.encargos + " de multa e juros" : "") + (facts.depois && " · " + facts.depois), "muted");
        if (facts.pix) { add("div", "", "qr").innerHTML = facts.pixSvg; copy("Pix copia e cola", facts.pix); }
        if (facts.linha) { copy("Linha digitável do boleto", facts.linha); add("div", "", "bars").innerHTML = facts.barrasSvg; }
        const link = add("a", "Pagar no banco de demonstração"); link.href = facts.banco;
        add("p", "Esta página continua sozinha depois do pagamento.", "muted");
        if (facts.partes.length) { add("strong", "O que esta cobrança reúne"); for (const part of facts.partes) add("p", part, "muted"); }
        return true;
      });`,
  }),
);

// The field starts with the key from the address, so that a customer coming from the payment page
// just has to confirm. The answer holds mensagem on success and message on a refusal, and either
// is shown. The button stays off after a success and comes back after a refusal or a lost
// connection, so that the customer can try again.
definePage(BANK_PATH, () =>
  demoPage({
    title: "Banco",
    intro:
      "Este servidor faz o papel do banco do cliente. Cole um código Pix ou a linha de um boleto: a conta é quitada como se o dinheiro tivesse chegado.",
    body: '<form class="card"><label>Código Pix ou linha do boleto<textarea name="codigo" rows="3" required></textarea></label><button>Pagar</button><p role="status"></p></form>',
    style,
    script: `
      const form = document.querySelector("form");
      const told = form.querySelector("[role=status]");
      form.codigo.value = new URLSearchParams(location.search).get("conta") || "";
      form.onsubmit = async (event) => {
        event.preventDefault();
        const button = form.querySelector("button"); button.disabled = true;
        try {
          const answer = await fetch("/api/public/banco", { method: "POST", body: JSON.stringify({ codigo: form.codigo.value }) });
          const { mensagem, message } = await answer.json();
          told.textContent = mensagem || message; button.disabled = answer.ok;
        } catch {
          told.textContent = "O banco não respondeu. Tente de novo: a mesma conta não é paga duas vezes."; button.disabled = false;
        }
      };`,
  }),
);
