/** Fields of notes of services, and how people call them. */
import type { NfseJson } from "#schema/nfse/nfse_pb.js";
import type { Fields } from "../../../core/fields/fields.ts";
import { situationLabels } from "./situations.ts";

const money = (caption: string) => ({ caption, type: "currency" }) as const;

export const nfseFields = {
  situacao: {
    caption: "Situação",
    options: Object.entries(situationLabels)
      .filter(([value]) => value !== "SITUACAO_NAO_ESPECIFICADA")
      .map(([value, label]) => ({ value, label })),
  },
  numero: { caption: "Número" },
  serie: { caption: "Série" },
  "tomador.id": { caption: "Tomador" },
  "tomador.nome": { caption: "Tomador" },
  "tomador.cpfCnpj": { caption: "CPF ou CNPJ" },
  "tomador.im": { caption: "Inscrição municipal" },
  "tomador.ie": { caption: "Inscrição estadual" },
  "tomador.email": { caption: "E-mail" },
  "tomador.fone": { caption: "Telefone" },
  "tomador.nif": { caption: "Número fiscal no exterior" },
  dataCompetencia: { caption: "Competência", type: "date" },
  dataHoraEmissao: { caption: "Emissão", type: "datetime" },
  naturezaOperacao: { caption: "Natureza da operação" },
  regimeEspecial: { caption: "Regime especial" },
  regApTribSn: { caption: "Como o Simples é apurado" },
  aliquotaSimplesNacional: { caption: "Alíquota do Simples", type: "%" },
  descontoGeral: money("Desconto"),
  descontoCondicional: money("Desconto condicional"),
  descontoIncondicional: money("Desconto"),
  subtotal: money("Subtotal"),
  total: money("Total"),
  obs: { caption: "Observações" },
  "impostos.issValor": money("ISS"),
  "impostos.valorInss": money("INSS retido"),
  "impostos.valorIr": money("IR retido"),
  "impostos.valorCsll": money("CSLL retida"),
  "servicos[*].servicoNome": { caption: "Serviço" },
  "servicos[*].quantidade": { caption: "Quantidade" },
  "servicos[*].valorUnitario": money("Valor unitário"),
  "servicos[*].descontoIncondicional": money("Desconto"),
  "servicos[*].cnae": { caption: "CNAE" },
  "servicos[*].codigoServico": { caption: "Código de serviço" },
  "servicos[*].codigoTributacaoNacional": { caption: "Código de tributação nacional" },
  "servicos[*].codigoNbs": { caption: "NBS" },
  "servicos[*].obs": { caption: "Observação" },
} satisfies Fields<NfseJson>;
