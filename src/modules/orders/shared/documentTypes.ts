/** The kinds of sales documents: how they are called, and what differs between them. One file for client and gateway. */
import type { TipoMovimentacaoJson } from "#schema/pedido/pedido_pb.js";

export type PipelineType = "ORDER" | "SERVICE_ORDER" | "QUOTE";

export interface DocumentType {
  /** The value of `tipo`. */
  tipo: string;
  nome: string;
  plural: string;
  /** Ending of the words that go with the name: "Fechado", "Fechada". */
  artigo: "o" | "a";
  /** Prefix of the permission keys. */
  permission: string;
  filterModule: string;
  movimentacao: TipoMovimentacaoJson;
  /** Name under which lookups and dialogs open its form. */
  screen: string;
  /** Type of the pipelines in which new ones start; missing: none, though they may be moved through those of orders. */
  pipeline?: PipelineType;
  /** Sells nothing yet: takes no goods out of stock, and is never invoiced. */
  isOffer?: boolean;
}

export const documentTypes: readonly DocumentType[] = [
  {
    tipo: "ped",
    nome: "Pedido",
    plural: "Pedidos",
    artigo: "o",
    permission: "vendas.pedido",
    screen: "Pedido",
    filterModule: "pedido",
    movimentacao: "TIPO_MOVIMENTACAO_PEDIDO",
    pipeline: "ORDER",
  },
  {
    tipo: "os",
    nome: "Ordem de Serviço",
    plural: "Ordens de Serviço",
    artigo: "a",
    permission: "vendas.os",
    screen: "OrdemServico",
    filterModule: "os",
    movimentacao: "TIPO_MOVIMENTACAO_OS",
    pipeline: "SERVICE_ORDER",
  },
  {
    tipo: "orc",
    nome: "Orçamento",
    plural: "Orçamentos",
    artigo: "o",
    permission: "vendas.orcamento",
    screen: "Orcamento",
    filterModule: "orcamento",
    movimentacao: "TIPO_MOVIMENTACAO_ORCAMENTO",
    pipeline: "QUOTE",
    isOffer: true,
  },
  {
    tipo: "cart",
    nome: "Carrinho",
    plural: "Carrinhos",
    artigo: "o",
    permission: "vendas.carrinho",
    screen: "Carrinho",
    filterModule: "cart",
    movimentacao: "TIPO_MOVIMENTACAO_CARRINHO",
    isOffer: true,
  },
  {
    tipo: "TIPO_CONTRACT",
    nome: "Contrato",
    plural: "Contratos",
    artigo: "o",
    permission: "vendas.contrato",
    screen: "Contract",
    filterModule: "contrato",
    movimentacao: "TIPO_MOVIMENTACAO_CONTRATO",
  },
  {
    tipo: "TIPO_CONTRACTSALES",
    nome: "Carteirinha",
    plural: "Carteirinhas",
    artigo: "a",
    permission: "vendas.carteirinha",
    screen: "Carteirinha",
    filterModule: "carteirinha",
    movimentacao: "TIPO_MOVIMENTACAO_CONTRATO",
  },
  {
    tipo: "TIPO_AUTHORIZATION",
    nome: "Autorização",
    plural: "Autorizações",
    artigo: "a",
    permission: "vendas.autorizacao",
    screen: "Autorizacao",
    filterModule: "pedido",
    movimentacao: "TIPO_MOVIMENTACAO_AUTORIZACAO",
  },
  {
    tipo: "TIPO_RENT_CAR",
    nome: "Locação",
    plural: "Locações",
    artigo: "a",
    permission: "vendas.rentcar",
    screen: "RentCar",
    filterModule: "rentcar",
    movimentacao: "TIPO_MOVIMENTACAO_LOCACAO",
  },
];

const byTipo = new Map(documentTypes.map((type) => [type.tipo, type]));

/** A document without a type, or with one that came later, is treated as an order. */
export const documentType = (tipo = ""): DocumentType => byTipo.get(tipo) ?? documentTypes[0];

/** The pipelines through which a document can be moved. */
export const pipelineTypeOf = (tipo?: string): PipelineType => documentType(tipo).pipeline ?? "ORDER";

export const isDocumentType = (tipo: string): boolean => byTipo.has(tipo);

/** Its buyer put it together himself, in the company's online store. */
export const isFromStore = ({ tipo, deviceInfo }: { tipo?: string; deviceInfo?: { appType?: string } }): boolean =>
  tipo === "cart" || deviceInfo?.appType === "APP_TYPE_STORE";

/** "Pedido Nº 1284" */
export const documentLabel = ({ tipo, numero }: { tipo?: string; numero?: number }): string =>
  `${documentType(tipo).nome}${numero ? ` Nº ${numero}` : ""}`;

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
