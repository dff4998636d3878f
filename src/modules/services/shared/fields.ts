import type { RdoEquipeJson } from "#schema/rdo/rdo_pb.js";
import type { TipoObjetoJson } from "#schema/tipoObjeto/tipoObjeto_pb.js";
import type { MarcaJson } from "#schema/marca/marca_pb.js";
import type { ServicoJson, EcommerceJson } from "#schema/servico/servico_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";
import { tableColumns, type TableLine } from "../../../core/fields/table.ts";
import { plainText } from "../../../core/kit/fields/options.ts";

export const servicoFields = {
  [OF]: "servico.Servico",
  nome: { caption: "Nome" },
  codigo: { caption: "Código" },
  un: { caption: "UN" },
  valorUnitario: { caption: "Valor Unitário", type: "unit-price" },
  situacao: {
    caption: "Situação",
    options: [
      { value: "ATIVO", label: "Ativo" },
      { value: "INATIVO", label: "Inativo" },
    ],
  },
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

/** Files write a code with its signs, or as a number that has lost its zeros. */
const code = (member: "cnaeCodigo" | "codigoNbs", length: number) => (record: ServicoJson, text: string) => {
  const digits = text.replace(/[.\-/\s]/g, "").padStart(length, "0");
  if (!/^\d+$/.test(digits) || digits.length > length)
    return `${servicoFields[`tributacao.${member}`].caption}: "${text}" não tem ${length} dígitos`;
  record.tributacao = { ...record.tributacao, [member]: digits };
};
/** In a sheet "14.10" easily becomes the number 14,1. */
function writeServiceCode(record: ServicoJson, text: string) {
  const [, item, part] = /^(\d{1,2}),(\d{1,2})$/.exec(text) ?? [];
  record.tributacao = { ...record.tributacao, codigoServicoCodigo: item ? `${item}.${part!.padEnd(2, "0")}` : text };
}

/** A service as one line of a file. */
export const servicoColumns = tableColumns<ServicoJson, typeof servicoFields>(servicoFields, {
  nome: { required: true, aliases: ["Serviço", "Descrição", "Nome do serviço", "Descrição do serviço"] },
  codigo: { aliases: ["Referência", "Ref.", "Cód."] },
  un: { aliases: ["Unidade", "Unid."] },
  valorUnitario: { aliases: ["Preço", "Valor", "Preço unitário", "Preço de venda", "Valor (R$)"] },
  situacao: {},
  diasValidade: {},
  recompraDias: {},
  "tributacao.codigoServicoCodigo": { write: writeServiceCode },
  "tributacao.codigoServicoNome": {},
  "tributacao.cnaeCodigo": { write: code("cnaeCodigo", 7) },
  "tributacao.codigoNbs": { write: code("codigoNbs", 9) },
});

/** A code that stands twice in a file would make one service of two; so would a name where a line has no code. */
export function checkTwins(lines: readonly TableLine<ServicoJson>[]): void {
  const codes = new Map<string, number>();
  const names = new Map<string, { line: number; isCoded: boolean }>();
  for (const { line, record, problems } of lines) {
    const [code, name] = [plainText(record.codigo ?? ""), plainText(record.nome ?? "")];
    const [bearer, namesake] = [codes.get(code), names.get(name)];
    if (code && bearer) problems.push(`o código ${record.codigo} já está na linha ${bearer}`);
    else if (name && namesake && !(code && namesake.isCoded))
      problems.push(`o nome é o mesmo da linha ${namesake.line}; se forem dois serviços, dê um código a cada um`);
    if (!bearer) codes.set(code, line);
    if (!namesake) names.set(name, { line, isCoded: Boolean(code) });
  }
}

export const ecommerceFields = {
  [OF]: "servico.Ecommerce",
  slug: { caption: "Endereço na loja" },
  videoUrl: { caption: "Endereço do vídeo" },
  shortDescription: { caption: "Descrição curta" },
  fullDescription: { caption: "Descrição completa" },
  metaTitle: { caption: "Título para buscadores" },
  metaDescription: { caption: "Descrição para buscadores" },
} satisfies Fields<EcommerceJson>;

export const marcaFields = {
  [OF]: "marca.Marca",
  nome: { caption: "Nome" },
} satisfies Fields<MarcaJson>;

export const tipoObjetoFields = {
  [OF]: "tipoObjeto.TipoObjeto",
  nome: { caption: "Nome" },
} satisfies Fields<TipoObjetoJson>;

export const rdoEquipeFields = {
  [OF]: "rdo.RdoEquipe",
  funcao: { caption: "Função" },
  observacao: { caption: "Observação" },
} satisfies Fields<RdoEquipeJson>;
