import type { RdoJson } from "#schema/rdo/rdo_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";
import { rotulosStatusRdo, situacoesServico } from "../../orders/shared/horas.ts";

export const rdoFields = {
  [OF]: "rdo.Rdo",
  codigo: { caption: "Relatório" },
  dataExecucao: { caption: "Data", type: "date" },
  "pessoa.nome": { caption: "Cliente" },
  unidade: { caption: "Unidade" },
  servicoRealizado: { caption: "Serviço realizado" },
  impedimentos: { caption: "Impedimentos" },
  situacaoServico: {
    caption: "Situação",
    options: situacoesServico.map(({ value, text }) => ({ value, label: text })),
  },
  status: { caption: "Estado", options: Object.entries(rotulosStatusRdo).map(([value, label]) => ({ value, label })) },
  equipe: { caption: "Equipe" },
  "equipe[*].pessoaNome": { caption: "Nome" },
  "equipe[*].funcao": { caption: "Função" },
  "equipe[*].entrada": { caption: "Entrada", type: "datetime" },
  "equipe[*].saida": { caption: "Saída", type: "datetime" },
  "equipe[*].observacao": { caption: "Observação" },
} satisfies Fields<RdoJson>;
