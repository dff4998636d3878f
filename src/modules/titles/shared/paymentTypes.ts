/**
 * What a payment method can be, and what follows from it. A row a type: one without a fact does not compile. For client
 * and gateway.
 */
interface Facts {
  label: string;
  /** Who owes what was sold, until it is paid: of cards and vouchers the acquirer, of wallets whoever runs them, else the customer. */
  owedBy: "customer" | "acquirer" | "wallet";
  /** The customer pays on days that were agreed, so that these stand on the sale and its note. */
  paidLater: boolean;
  /** Whether money comes with it; store credit only makes a new debt, and what a letter is worth was paid before. */
  bringsMoney: boolean;
  /** Whether more may be handed over than is owed, and the rest is given back. */
  givesChange: boolean;
  /** Code in the layout of fiscal notes. */
  noteCode: string;
  /** As what it is counted when a till is closed; "" is taken as the movements say, since nobody has it in his hands. */
  countedAs: "DINHEIRO" | "PIX" | "CARTAO CREDITO" | "CARTAO DEBITO" | "DUPLICATA" | "CHEQUE" | "";
}

const facts = {
  DINHEIRO: {
    label: "Dinheiro",
    owedBy: "customer",
    paidLater: false,
    bringsMoney: true,
    givesChange: true,
    noteCode: "01",
    countedAs: "DINHEIRO",
  },
  "CARTAO CREDITO": {
    label: "Cartão de crédito",
    owedBy: "acquirer",
    paidLater: false,
    bringsMoney: true,
    givesChange: false,
    noteCode: "03",
    countedAs: "CARTAO CREDITO",
  },
  "CARTAO DEBITO": {
    label: "Cartão de débito",
    owedBy: "acquirer",
    paidLater: false,
    bringsMoney: true,
    givesChange: false,
    noteCode: "04",
    countedAs: "CARTAO DEBITO",
  },
  PIX: {
    label: "Pix",
    owedBy: "customer",
    paidLater: false,
    bringsMoney: true,
    givesChange: false,
    noteCode: "17",
    countedAs: "PIX",
  },
  BOLETO: {
    label: "Boleto",
    owedBy: "customer",
    paidLater: true,
    bringsMoney: true,
    givesChange: false,
    noteCode: "15",
    countedAs: "DUPLICATA",
  },
  CREDIARIO: {
    label: "Crediário",
    owedBy: "customer",
    paidLater: true,
    bringsMoney: false,
    givesChange: false,
    noteCode: "05",
    countedAs: "DUPLICATA",
  },
  "VALE ALIMENTACAO": {
    label: "Vale-alimentação",
    owedBy: "acquirer",
    paidLater: false,
    bringsMoney: true,
    givesChange: false,
    noteCode: "10",
    countedAs: "",
  },
  "VALE COMBUSTIVEL": {
    label: "Vale-combustível",
    owedBy: "acquirer",
    paidLater: false,
    bringsMoney: true,
    givesChange: false,
    noteCode: "13",
    countedAs: "",
  },
  "VALE REFEICAO": {
    label: "Vale-refeição",
    owedBy: "acquirer",
    paidLater: false,
    bringsMoney: true,
    givesChange: false,
    noteCode: "11",
    countedAs: "",
  },
  "VALE PRESENTE": {
    label: "Vale-presente",
    owedBy: "acquirer",
    paidLater: false,
    bringsMoney: true,
    givesChange: false,
    noteCode: "12",
    countedAs: "",
  },
  "DEPOSITO BANCARIO": {
    label: "Depósito bancário",
    owedBy: "customer",
    paidLater: false,
    bringsMoney: true,
    givesChange: false,
    noteCode: "16",
    countedAs: "",
  },
  "TRANSFERENCIA BANCARIA": {
    label: "Transferência bancária",
    owedBy: "customer",
    paidLater: false,
    bringsMoney: true,
    givesChange: false,
    noteCode: "18",
    countedAs: "",
  },
  "CARTEIRA DIGITAL": {
    label: "Carteira digital",
    owedBy: "wallet",
    paidLater: false,
    bringsMoney: true,
    givesChange: false,
    noteCode: "18",
    countedAs: "",
  },
  CHEQUE: {
    label: "Cheque",
    owedBy: "customer",
    paidLater: true,
    bringsMoney: true,
    givesChange: false,
    noteCode: "02",
    countedAs: "CHEQUE",
  },
  "CARTA CREDITO": {
    label: "Carta de crédito",
    owedBy: "customer",
    paidLater: false,
    bringsMoney: false,
    givesChange: false,
    noteCode: "21",
    countedAs: "",
  },
} as const satisfies Record<string, Facts>;

export type PaymentType = keyof typeof facts;
export type CountedAs = Exclude<Facts["countedAs"], "">;

/** In the order in which they are offered. */
export const paymentTypes = Object.keys(facts) as PaymentType[];

/** What stored data call otherwise ("OUTROS") is money that the customer owes until it is there. */
const other: Facts = {
  label: "",
  owedBy: "customer",
  paidLater: false,
  bringsMoney: true,
  givesChange: false,
  noteCode: "99",
  countedAs: "",
};

export const paymentTypeFacts = (type = ""): Facts => (Object.hasOwn(facts, type) ? facts[type as PaymentType] : other);

/** "Cartão de crédito" */
export const paymentTypeText = (type = ""): string =>
  paymentTypeFacts(type).label || (type === "OUTROS" ? "Outros" : type);

export const paymentTypeOptions = paymentTypes.map((value) => ({ value, label: facts[value].label }));

/** A card or voucher: owed by the acquirer, not by the customer. */
export const isCard = (type?: string): boolean => paymentTypeFacts(type).owedBy === "acquirer";
export const cardTypes = paymentTypes.filter(isCard);

/** The customer has paid somebody who passes the money on, and owes no more: an acquirer, a wallet or a marketplace. */
export const isPassedOn = (type?: string): boolean => paymentTypeFacts(type).owedBy !== "customer";
export const passedOnTypes = paymentTypes.filter(isPassedOn);

export const givesChange = (type?: string): boolean => paymentTypeFacts(type).givesChange;

/** The customer pays later. */
export const isOnCredit = (type?: string): boolean => paymentTypeFacts(type).paidLater;

/** Whether a title can be settled with it; letters and cashback are the customers'. */
export const settlesTitles =
  (isReceivable: boolean) =>
  ({ tipoPagamento, usarCarteiraCashback }: { tipoPagamento?: string; usarCarteiraCashback?: boolean }): boolean =>
    usarCarteiraCashback || tipoPagamento === "CARTA CREDITO"
      ? isReceivable
      : paymentTypeFacts(tipoPagamento).bringsMoney;

interface Account {
  caixaId?: string;
  caixaNome?: string;
}

/** Whether the company pays a bill with its own credit card, whose bill comes later. */
export const paysByOwnCard = (kind?: string, type?: string): boolean => kind === "pag" && type === "CARTAO CREDITO";

/**
 * The account for a title that is paid by this method. The one that stands in the title is that of its usual method: who pays his boleto at the
 * counter brings no money to the bank.
 */
export function accountFor(
  usual: Account & { formaPagamentoId?: string },
  method: (Account & { id?: string; tipoPagamento?: string }) | undefined,
  kind?: string,
): Account {
  const isOther = Boolean(method && usual.formaPagamentoId && method.id !== usual.formaPagamentoId);
  // The method's account gets what customers pay by card.
  if (method && paysByOwnCard(kind, method.tipoPagamento))
    return isOther || usual.caixaId === method.caixaId ? {} : usual;
  if (usual.caixaId && !isOther) return usual;
  if (method?.caixaId) return method;
  return isOther && givesChange(method?.tipoPagamento) ? {} : usual;
}

interface ChargedMethod {
  tipoPagamento?: string;
  integration?: { gatewayPix?: { cobrancaPresencial?: boolean } };
}

/** Whether the system shows a QR code at the counter and hears from the bank itself that it was paid. */
export const isChargedAtCounter = ({ tipoPagamento, integration }: ChargedMethod): boolean =>
  tipoPagamento === "PIX" && integration?.gatewayPix?.cobrancaPresencial === true;
