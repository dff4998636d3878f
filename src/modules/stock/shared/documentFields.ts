import type { AjusteEstoqueJson } from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import type { CorrecaoMovimentoJson } from "#schema/correcaomovimento/correcao_movimento_pb.js";
import type { StockMovementJson } from "#schema/stockmovement/stock_movement_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";

const stock = { screen: "Estoque", name: "nome" };
const product = { screen: "Produto", name: "nome" };

/** What the fields of goods that come in or go out are called. */
export const movementFields = {
  [OF]: "stockmovement.StockMovement",
  situacao: {
    caption: "Situação",
    options: [
      { value: "PENDENTE", label: "Pendente" },
      { value: "FINALIZADA", label: "Finalizada" },
      { value: "CANCELADA", label: "Cancelada" },
    ],
  },
  numero: { caption: "Número", type: "number" },
  createdAt: { caption: "Data/Hora Criação", type: "datetime" },
  motivo: { caption: "Motivo" },
  pessoa: { caption: "Pessoa" },
  "pessoa.id": { caption: "Pessoa", lookup: { screen: "Person", name: "name" } },
  "pessoa.nome": { caption: "Nome" },
  produtos: { caption: "Produtos" },
  "produtos[*].produtoId": { caption: "Produto", lookup: product },
  "produtos[*].produtoNome": { caption: "Produto" },
  "produtos[*].quantidade": { caption: "Quantidade" },
  "produtos[*].valorUnitario": { caption: "Preço" },
  parcelas: { caption: "Parcelas" },
  "parcelas[*].valor": { caption: "Valor da parcela" },
  total: { caption: "Total", type: "currency" },
  obs: { caption: "Observações" },
  "produtos[*].obs": { caption: "Observações" },
} satisfies Fields<StockMovementJson>;

/** Fields of stock counts. */
export const adjustmentFields = {
  [OF]: "ajusteestoque.AjusteEstoque",
  situacao: {
    caption: "Situação",
    options: [
      { value: "SITUACAO_PENDENTE", label: "Em contagem" },
      { value: "SITUACAO_FINALIZADO", label: "Finalizado" },
    ],
  },
  numero: { caption: "Número", type: "number" },
  createdAt: { caption: "Criado em", type: "datetime" },
  motivo: { caption: "Motivo" },
  estoqueId: { caption: "Local", lookup: stock },
  estoqueNome: { caption: "Local" },
  "produtos[*].produtoId": { caption: "Produto", lookup: product },
  "produtos[*].quantidade": { caption: "Quantidade contada" },
  totalContados: { caption: "Contados", type: "number" },
  valorDiferenca: { caption: "Valor da diferença", type: "currency" },
  usuarioNome: { caption: "Usuário" },
} satisfies Fields<AjusteEstoqueJson>;

/** Fields of corrections, which put movements on the right product or in the right location. */
export const correctionFields = {
  [OF]: "correcaomovimento.CorrecaoMovimento",
  situacao: {
    caption: "Situação",
    options: [
      { value: "SITUACAO_PENDENTE", label: "Pendente" },
      { value: "SITUACAO_EFETIVADA", label: "Efetivada" },
    ],
  },
  createdAt: { caption: "Criada em", type: "datetime" },
  produtoOrigemId: { caption: "Produto de origem", lookup: product },
  produtoOrigemNome: { caption: "Produto de origem" },
  produtoDestinoId: { caption: "Produto de destino", lookup: product },
  produtoDestinoNome: { caption: "Produto de destino" },
  estoqueOrigemId: { caption: "Local de origem", lookup: stock },
  estoqueDestinoId: { caption: "Local de destino", lookup: stock },
  "alteracoes[*].quantidade": { caption: "Quantidade" },
  motivo: { caption: "Motivo" },
  usuarioNome: { caption: "Usuário" },
  obs: { caption: "Observações" },
} satisfies Fields<CorrecaoMovimentoJson>;
