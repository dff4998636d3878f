/** The kinds of sales documents: how they are called, and what differs between them. One file for client and gateway. */
import type { Resource } from "#schema/permissions.ts";
import type { TipoMovimentacaoJson } from "#schema/pedido/pedido_pb.js";

export type PipelineType = "ORDER" | "SERVICE_ORDER" | "QUOTE";

/** A row a kind: one without a fact does not compile. */
interface Facts {
  nome: string;
  plural: string;
  /** Ending of the words that go with the name: "Fechado", "Fechada". */
  artigo: "o" | "a";
  /** Prefix of the permission keys. */
  permission: Resource;
  /** Path of the page; with "?id=…" it opens one document. */
  path: string;
  /** Name under which lookups and dialogs open its form. */
  screen: string;
  filterModule: string;
  movimentacao: TipoMovimentacaoJson;
  /** Type of the pipelines in which new ones start; undefined: none, though they may be moved through those of orders. */
  pipeline: PipelineType | undefined;
  /** Sells nothing yet: takes no goods out of stock, and is never invoiced. */
  isOffer: boolean;
  /** The document is about services in the first place. */
  sellsServices: boolean;
  /** Customers may pay it from afar; quotes have to be agreed on first. */
  isPayable: boolean;
}

const types = {
  ped: {
    nome: "Pedido",
    plural: "Pedidos",
    artigo: "o",
    permission: "vendas.pedido",
    path: "/pedidos",
    screen: "Pedido",
    filterModule: "pedido",
    movimentacao: "TIPO_MOVIMENTACAO_PEDIDO",
    pipeline: "ORDER",
    isOffer: false,
    sellsServices: false,
    isPayable: true,
  },
  os: {
    nome: "Ordem de Serviço",
    plural: "Ordens de Serviço",
    artigo: "a",
    permission: "vendas.os",
    path: "/ordens-servico",
    screen: "OrdemServico",
    filterModule: "os",
    movimentacao: "TIPO_MOVIMENTACAO_OS",
    pipeline: "SERVICE_ORDER",
    isOffer: false,
    sellsServices: true,
    isPayable: true,
  },
  orc: {
    nome: "Orçamento",
    plural: "Orçamentos",
    artigo: "o",
    permission: "vendas.orcamento",
    path: "/orcamentos",
    screen: "Orcamento",
    filterModule: "orcamento",
    movimentacao: "TIPO_MOVIMENTACAO_ORCAMENTO",
    pipeline: "QUOTE",
    isOffer: true,
    sellsServices: false,
    isPayable: false,
  },
  cart: {
    nome: "Carrinho",
    plural: "Carrinhos",
    artigo: "o",
    permission: "vendas.carrinho",
    path: "/carrinhos",
    screen: "Carrinho",
    filterModule: "cart",
    movimentacao: "TIPO_MOVIMENTACAO_CARRINHO",
    pipeline: undefined,
    isOffer: true,
    sellsServices: false,
    isPayable: true,
  },
  TIPO_CONTRACT: {
    nome: "Contrato",
    plural: "Contratos",
    artigo: "o",
    permission: "vendas.contrato",
    path: "/contratos",
    screen: "Contract",
    filterModule: "contrato",
    movimentacao: "TIPO_MOVIMENTACAO_CONTRATO",
    pipeline: undefined,
    isOffer: false,
    sellsServices: true,
    isPayable: true,
  },
  TIPO_CONTRACTSALES: {
    nome: "Carteirinha",
    plural: "Carteirinhas",
    artigo: "a",
    permission: "vendas.carteirinha",
    path: "/carteirinhas",
    screen: "Carteirinha",
    filterModule: "carteirinha",
    movimentacao: "TIPO_MOVIMENTACAO_CONTRATO",
    pipeline: undefined,
    isOffer: false,
    sellsServices: true,
    isPayable: true,
  },
  TIPO_AUTHORIZATION: {
    nome: "Autorização",
    plural: "Autorizações",
    artigo: "a",
    permission: "vendas.autorizacao",
    path: "/autorizacoes",
    screen: "Autorizacao",
    filterModule: "pedido",
    movimentacao: "TIPO_MOVIMENTACAO_AUTORIZACAO",
    pipeline: undefined,
    isOffer: false,
    sellsServices: false,
    isPayable: true,
  },
  TIPO_RENT_CAR: {
    nome: "Locação",
    plural: "Locações",
    artigo: "a",
    permission: "vendas.rentcar",
    path: "/locacoes",
    screen: "RentCar",
    filterModule: "rentcar",
    movimentacao: "TIPO_MOVIMENTACAO_LOCACAO",
    pipeline: undefined,
    isOffer: false,
    sellsServices: true,
    isPayable: true,
  },
} as const satisfies Record<string, Facts>;

/** The values of `tipo`. */
type SaleType = keyof typeof types;

export interface DocumentType extends Facts {
  tipo: SaleType;
}

export const documentTypes: readonly DocumentType[] = Object.entries(types).map(([tipo, facts]) => ({
  tipo: tipo as SaleType,
  ...facts,
}));

const byTipo = new Map<string, DocumentType>(documentTypes.map((type) => [type.tipo, type]));

/** A document without a type, or with one that came later, is treated as an order. */
export const documentType = (tipo = ""): DocumentType => byTipo.get(tipo) ?? documentTypes[0]!;

/** The page that shows this document. */
export const documentPath = ({ id, tipo }: { id?: string; tipo?: string }): string =>
  `${documentType(tipo).path}?id=${id}`;

/** The pipelines through which a document can be moved. */
export const pipelineTypeOf = (tipo?: string): PipelineType => documentType(tipo).pipeline ?? "ORDER";

export const isDocumentType = (tipo: string): boolean => byTipo.has(tipo);

/** The buyer placed the order himself, in the company's online store. */
export const isFromStore = ({ tipo, deviceInfo }: { tipo?: string; deviceInfo?: { appType?: string } }): boolean =>
  tipo === "cart" || deviceInfo?.appType === "APP_TYPE_STORE";

/** "Pedido Nº 1284" */
export const documentLabel = ({ tipo, numero }: { tipo?: string; numero?: number }): string =>
  `${documentType(tipo).nome}${numero ? ` Nº ${numero}` : ""}`;

/** The number by which the customer knows a document: that of a contract stays, while each of its cycles has its own. */
export const knownNumber = ({ numero, contract }: { numero?: number; contract?: { number?: string } }): string =>
  contract?.number || String(numero ?? "");

/** "Celular Samsung Galaxy A54" */
export const objectOf = ({
  tipoObjetoNome,
  marcaNome,
  modelo,
}: { tipoObjetoNome?: string; marcaNome?: string; modelo?: string } = {}): string =>
  [tipoObjetoNome, marcaNome, modelo].filter(Boolean).join(" ");

/** What everybody must read who holds a paper or link of the document: nobody can claim goods or money with it. */
export const voidText = (situacao = ""): string =>
  situacao === "CANCELADO" || situacao === "USADO EM MESCLAGEM" ? situacao : "";

/** So many sales are named on their note. The text of hundreds would be refused. */
const MOST_NAMED = 100;
export function referenceTo(sales: readonly { tipo?: string; numero?: number }[]): string {
  const named = sales.slice(0, MOST_NAMED).map((order) => documentLabel(order));
  const rest = sales.length - named.length;
  return `Ref. ${named.join(", ")}${rest ? ` e mais ${rest}` : ""}`;
}
