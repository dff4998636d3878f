import type { ServicoJson } from "#schema/servico/servico_pb.js";
import type { Fields } from "../../../core/fields/fields.ts";
import { tableColumns } from "../../../core/fields/table.ts";

export const servicoFields = {
  nome: { caption: "Nome" },
  codigo: { caption: "Código" },
  un: { caption: "UN" },
  valorUnitario: { caption: "Valor Unitário", type: "currency" },
  situacao: { caption: "Situação", options: [{ value: "ATIVO", label: "Ativo" }, { value: "INATIVO", label: "Inativo" }] },
  categoriaNome: { caption: "Categoria" },
  especialidadeNome: { caption: "Especialidade" },
  diasValidade: { caption: "Validade (dias)", type: "number" },
  recompraDias: { caption: "Recompra (dias)", type: "number" },
  linkPagamento: { caption: "Link de pagamento" },
  descricaoPagamento: { caption: "Descrição do pagamento" },
  composto: { caption: "Composto", type: "boolean" },
  composicao: { caption: "Composição" },
  cnaes: { caption: "CNAEs" },
  "tributacao.codigoServicoCodigo": { caption: "Código NFS-e" },
  "tributacao.codigoServicoNome": { caption: "Serviço NFS-e" },
  "tributacao.cnaeCodigo": { caption: "CNAE" },
  "tributacao.codigoNbs": { caption: "NBS" },
  "tributacao.tributacaoNome": { caption: "Tributação" },
  ecommerce: { caption: "Loja virtual" },
} satisfies Fields<ServicoJson>;

/** A service as one line of a file. */
export const servicoColumns = tableColumns<ServicoJson, typeof servicoFields>(servicoFields, {
  nome: { required: true, aliases: ["Serviço", "Descrição"] },
  codigo: { aliases: ["Referência"] },
  un: { aliases: ["Unidade"] },
  valorUnitario: { aliases: ["Preço", "Valor"] },
  situacao: {},
  diasValidade: {},
  recompraDias: {},
  "tributacao.codigoServicoCodigo": {},
  "tributacao.codigoServicoNome": {},
  "tributacao.cnaeCodigo": {},
  "tributacao.codigoNbs": {},
});
