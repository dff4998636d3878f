import type { ContasJson } from "#schema/contas/contas_pb.js";
import { type TableColumn, tableColumns } from "../../../core/fields/table.ts";
import { readDocument } from "../../people/shared/columns.ts";
import { titleFields } from "./fields.ts";

/** What files of titles hold. */
export const titleColumns: TableColumn<ContasJson>[] = tableColumns<ContasJson, typeof titleFields>(titleFields, {
  numero: { write: undefined },
  descricao: { required: true, aliases: ["Histórico", "Título"] },
  pessoaNome: { required: true, aliases: ["Cliente", "Fornecedor", "Nome"] },
  pessoaCpfCnpj: {
    aliases: ["CPF", "CNPJ", "Documento da pessoa"],
    write: (title, text) => {
      const document = readDocument(text);
      if (!document) return `o CPF/CNPJ "${text}" não é válido`;
      title.pessoaCpfCnpj = document;
    },
  },
  valor: { required: true, aliases: ["Valor da conta", "Total"] },
  vencimento: { required: true, aliases: ["Data de vencimento", "Vence em"] },
  numDocumento: { aliases: ["Nº documento", "Número do documento", "Nota"] },
  parcela: {},
  planoContaNome: { aliases: ["Categoria", "Conta contábil"] },
  centroCustoNome: {},
  tipoPagamento: {},
  multaPercentual: {},
  jurosMesPercentual: {},
  obs: { aliases: ["Observações"] },
  situacao: { write: undefined },
  divida: { write: undefined },
  totalPago: { write: undefined },
  dataHoraQuitacao: { write: undefined },
});
