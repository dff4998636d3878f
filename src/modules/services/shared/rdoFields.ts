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
} satisfies Fields<RdoJson>;
