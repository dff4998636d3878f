import type { MessageJson } from "#schema/apps/message/message_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";
import { dealOutcomes } from "./outcomes.ts";

/** What the members of a deal are called. Those of the deal data stand at the top of the form's record as well. */
export const dealFields = {
  [OF]: "apps.message.Message",
  title: { caption: "Oportunidade" },
  content: { caption: "Descrição" },
  tags: { caption: "Tags" },
  createdAt: { caption: "Criada em", type: "date" },
  updatedAt: { caption: "Última alteração", type: "date" },
  resolvedAt: { caption: "Fechada em", type: "date" },
  "dealData.personId": { caption: "Cliente", lookup: { screen: "Person", name: "name" } },
  "dealData.pipelineId": { caption: "Funil", lookup: { screen: "Pipeline", name: "name" } },
  "dealData.stageName": { caption: "Etapa" },
  "dealData.amount": { caption: "Valor", type: "currency" },
  "dealData.probability": { caption: "Probabilidade", type: "%" },
  "dealData.outcome": { caption: "Resultado", options: dealOutcomes },
  "dealData.responsibleId": {
    caption: "Responsável",
    lookup: { screen: "Person", name: "name", filter: { type: "salesman" } },
  },
  "dealData.closeForecast": { caption: "Previsão de fechamento", type: "date" },
  "dealData.lossReasonName": { caption: "Motivo da perda" },
  "dealData.campaignName": { caption: "Campanha" },
} satisfies Fields<MessageJson>;
