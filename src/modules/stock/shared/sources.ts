/**
 * What moves stock, and what follows from it. A row a source: one without a fact does not compile. For client and
 * gateway.
 */
import type { MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";

interface Facts {
  /** "Venda" */
  word: string;
  /** How lists offer it; "" where nobody looks for it. */
  plural: string;
  /** What leaves has to be bought or made again: customers took it, or production used it up. */
  isConsumption: boolean;
  /** A customer gets what leaves. */
  isSale: boolean;
  /** What comes in was bought; the movement's person has sold it. */
  isPurchase: boolean;
  /** What comes in was not there before, not even unseen. */
  bringsGoods: boolean;
  /** Goods are taken from the shelf: no expired batches, and no more than the stock that the company allows to leave. */
  takesFromShelf: boolean;
  /** The movement has happened already, whatever the records say of the batch. */
  isFact: boolean;
  /** Where its document is seen: on the screen of its order or note, on one of its own, or where the movement's own words lead, if anywhere. */
  document: "order" | "note" | "named" | { label: string; screen: string; permission: string };
}

const no = {
  isConsumption: false,
  isSale: false,
  isPurchase: false,
  bringsGoods: false,
  takesFromShelf: false,
  isFact: false,
} as const;

const facts = {
  VENDA: {
    word: "Venda",
    plural: "Vendas",
    isConsumption: true,
    isSale: true,
    isPurchase: false,
    bringsGoods: false,
    takesFromShelf: true,
    isFact: false,
    document: "order",
  },
  DEVOLUCAO: {
    word: "Devolução",
    plural: "Devoluções",
    isConsumption: false,
    isSale: false,
    isPurchase: false,
    bringsGoods: false,
    takesFromShelf: false,
    isFact: false,
    document: { label: "Devolução", screen: "Devolucao", permission: "vendas.devolucao.consulta" },
  },
  NFE: {
    word: "Nota emitida",
    plural: "Notas emitidas",
    isConsumption: true,
    isSale: true,
    isPurchase: false,
    bringsGoods: false,
    takesFromShelf: false,
    isFact: true,
    document: "note",
  },
  NFE_ENTRADA: {
    word: "Nota de entrada",
    plural: "Notas de entrada",
    isConsumption: false,
    isSale: false,
    isPurchase: true,
    bringsGoods: true,
    takesFromShelf: false,
    isFact: false,
    document: "note",
  },
  COMPRA: {
    word: "Compra",
    plural: "Compras",
    isConsumption: false,
    isSale: false,
    isPurchase: true,
    bringsGoods: true,
    takesFromShelf: false,
    isFact: false,
    document: { label: "Pedido de compra", screen: "PedidoCompra", permission: "compras.pedido.consulta" },
  },
  MANUAL: {
    word: "Manual",
    plural: "Entradas e saídas manuais",
    isConsumption: false,
    isSale: false,
    isPurchase: true,
    bringsGoods: true,
    takesFromShelf: false,
    isFact: false,
    document: "named",
  },
  AJUSTE: { word: "Ajuste", plural: "Ajustes", ...no, isFact: true, document: "named" },
  CORRECAO: {
    word: "Correção",
    plural: "Correções",
    ...no,
    document: { label: "Correção de movimento", screen: "CorrecaoMovimento", permission: "estoque.correcao.consulta" },
  },
  VENCIMENTO: { word: "Baixa de lote", plural: "Baixas de lote", ...no, document: "named" },
  PRODUCAO: {
    word: "Produção",
    plural: "Produção",
    isConsumption: true,
    isSale: false,
    isPurchase: false,
    bringsGoods: true,
    takesFromShelf: true,
    isFact: false,
    document: { label: "Ordem de produção", screen: "ProductionOrder", permission: "producao.ordem.consulta" },
  },
  /** Lent equipment that customers give back, or take again. */
  CUSTODIA: {
    word: "Comodato",
    plural: "Comodatos",
    ...no,
    document: { label: "Custódia", screen: "Custodia", permission: "estoque.custodia.consulta" },
  },
  /** Distributes existing stock among batches. */
  LOTE: { word: "Lote", plural: "", ...no, document: "named" },
} as const satisfies Record<string, Facts>;

export type StockSource = keyof typeof facts;
export const stockSources = Object.keys(facts) as StockSource[];

/** Of a source that this version does not know, nothing is concluded. */
export const sourceFacts = (origem = ""): Facts =>
  Object.hasOwn(facts, origem) ? facts[origem as StockSource] : { word: origem, plural: "", ...no, document: "named" };

type Fact = keyof typeof no;
/** All sources for which the fact is true, for queries. */
export const sourcesWhere = (fact: Fact): StockSource[] => stockSources.filter((source) => facts[source][fact]);

/** Whether goods have moved by it: it neither takes another movement back, nor was it taken back. */
export const isStanding = ({
  estornadoPorId,
  estornoDeId,
}: Pick<MovimentoEstoqueJson, "estornadoPorId" | "estornoDeId">): boolean => !estornadoPorId && !estornoDeId;
