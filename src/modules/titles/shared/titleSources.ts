import { isCard, isPassedOn } from "./paymentTypes.ts";

/**
 * From what titles come (`origem`), and what follows from it. A row a source: one without a fact does not compile. For
 * client and gateway.
 */
interface Facts {
  /** Name of the source, as people read it. */
  word: string;
  /** The title is income or expense by itself. Others stand for something that counts already, and would count it twice. */
  countsItself: boolean;
  /** Where the money stands until the title is paid: booked as a movement of this source, or with a card sale. */
  heldBy: "movement" | "cardSale" | "";
  /** The title takes the place of other titles. */
  gathers: boolean;
}

const facts = {
  PEDIDO: { word: "Venda", countsItself: true, heldBy: "movement", gathers: false },
  /** An acquirer owes what a customer paid another title with. */
  TITULO: { word: "Conta paga no cartão", countsItself: false, heldBy: "movement", gathers: false },
  /** An acquirer owes a sale that the till had booked otherwise. */
  CARTAO: { word: "Acerto de cartão", countsItself: false, heldBy: "cardSale", gathers: false },
  /** What a note charges beyond its sale. */
  NFE: { word: "NF-e", countsItself: true, heldBy: "", gathers: false },
  NFE_ENTRADA: { word: "NF-e de entrada", countsItself: true, heldBy: "", gathers: false },
  ENTRADA: { word: "Entrada de estoque", countsItself: true, heldBy: "", gathers: false },
  DEVOLUCAO_COMPRA: { word: "Devolução a fornecedor", countsItself: true, heldBy: "", gathers: false },
  /** A bill that was paid a second time, and whose money the supplier owes back. */
  PAGO_DUAS_VEZES: { word: "Pago duas vezes", countsItself: true, heldBy: "", gathers: false },
  COMISSAO: { word: "Comissão", countsItself: true, heldBy: "", gathers: false },
  /** The price of a letter is the customer's money until he buys something. */
  CARTA_CREDITO: { word: "Carta de crédito", countsItself: false, heldBy: "", gathers: false },
  /** A boleto without a title, once it is paid. */
  BOLETO: { word: "Boleto avulso", countsItself: true, heldBy: "", gathers: false },
  /** Lent equipment that a customer lost or broke. */
  CUSTODIA: { word: "Equipamento em comodato", countsItself: true, heldBy: "", gathers: false },
  /** What was left of a contract, and is paid outside of its cycles. */
  CONTRATO: { word: "Acerto de contrato", countsItself: true, heldBy: "", gathers: false },
  FATURA: { word: "Fatura", countsItself: false, heldBy: "", gathers: true },
  MESCLAGEM: { word: "Mesclagem", countsItself: false, heldBy: "", gathers: true },
  RENEGOCIACAO: { word: "Renegociação", countsItself: false, heldBy: "", gathers: true },
} as const satisfies Record<string, Facts>;

export type TitleSource = keyof typeof facts;
export const titleSources = Object.keys(facts) as TitleSource[];

/** A title that somebody typed, or that came from elsewhere, is a debt that nothing else counts. */
const typed: Facts = { word: "", countsItself: true, heldBy: "", gathers: false };

export const titleSourceFacts = (origem = ""): Facts =>
  Object.hasOwn(facts, origem) ? facts[origem as TitleSource] : { ...typed, word: origem };

/**
 * Whether an acquirer, a wallet or a marketplace owes the title, and not the customer. In a title that somebody typed, a wallet
 * only says how the customer will pay.
 */
export const isOperators = ({ origem, tipoPagamento }: { origem?: string; tipoPagamento?: string }): boolean =>
  isCard(tipoPagamento) || (isPassedOn(tipoPagamento) && Boolean(titleSourceFacts(origem).heldBy));

export const titleSourceOptions = titleSources.map((value) => ({ value, label: facts[value].word }));
