/** Summary of a deal and its next step, written by an AI. */
import type { MessageJson } from "#schema/apps/message/message_pb.js";
import { DealService } from "#schema/crm_deal/crm_deal_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { dealName } from "../../../src/modules/crm/shared/outcomes.ts";
import { activityTypeOrTask } from "../../../src/modules/crm/shared/activityTypes.ts";
import type { Context } from "../../core/context.ts";
import { rule } from "../../core/rules.ts";
import { askAi, defineAi } from "../ai/shared/askAi.ts";
import { greetingName } from "../people/shared/contacts.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { activities } from "./shared/activities.ts";
import { getDeal } from "./shared/deals.ts";
import { dealFilter } from "./deals.rules.ts";

const DAY = 86_400_000;

/**
 * Both AI tasks below take this one set of facts, and their `play` functions build their answers
 * from it.
 */
interface Facts {
  oportunidade: string;
  cliente: string;
  /** The name by which to greet. */
  tratamento: string;
  etapa: string;
  valor: number;
  probabilidade: number;
  /**
   * Whole days since the deal's last update: never negative, and 0 if the date is missing or
   * unreadable.
   */
  diasSemMovimento: number;
  descricao: string;
  anotacoes: string[];
  atividades: { titulo: string; prazo?: string; concluida: boolean }[];
  /**
   * Additional instructions from the request, or empty text if there are none.
   */
  pedido: string;
}

/**
 * Cuts the deal down to what the AI needs: the last 20 notes and at most 20 activities. A deal
 * updated 8.9 days ago counts 8 days. A date in the future is raised to 0, and a missing one
 * parses to NaN, which `Math.max` passes on and the final `|| 0` turns into 0.
 */
function factsOf(context: Context, deal: MessageJson, asked = ""): Facts {
  // A deal without `dealData` still gives complete facts, with empty names and zeros.
  const { personId = "", personName = "", stageName = "", amount = 0, probability = 0 } = deal.dealData ?? {};
  return {
    oportunidade: dealName(deal.title),
    cliente: personName,
    tratamento: greetingName(context.records(PersonSchema).find(personId) ?? { name: personName }),
    etapa: stageName,
    valor: Number(amount),
    probabilidade: Number(probability),
    diasSemMovimento: Math.max(0, Math.floor((Date.now() - Date.parse(deal.updatedAt ?? "")) / DAY)) || 0,
    descricao: deal.content ?? "",
    anotacoes: (deal.interactions ?? []).slice(-20).map(({ content = "" }) => content),
    atividades: activities(context)
      .list({ match: { dealId: deal.id! }, limit: 20 })
      .map(({ title = "", dueAt, completedAt }) => ({ titulo: title, prazo: dueAt, concluida: Boolean(completedAt) })),
    pedido: asked,
  };
}

/**
 * Writes 1500 as R$ 1.500,00.
 */
const money = (value: number) => value.toLocaleString("pt-BR", { style: "currency", currency: "BRL" });

const summary = defineAi({
  id: "crm.deal.resumo",
  title: "Resumo de oportunidades",
  instruction:
    "Resuma a oportunidade de venda em até três frases. Diga se ela está quente, morna ou fria, o que fala a favor e quais são os riscos. Não invente fatos.",
  shape: { summary: "", temperature: "morna", highlights: [""], risks: [""] },
  // Idle time is tested before probability: 10 days at 80% is "fria", 3 days at 60% is "quente"
  // and 3 days at 59% is "morna". The highlight starts lower, at 50%, so a "morna" deal can still
  // show its chance.
  play: ({ oportunidade, cliente, etapa, valor, probabilidade, diasSemMovimento, anotacoes, atividades }: Facts) => {
    // This one list feeds both sides: either its first activity is a highlight, or its emptiness
    // is a risk, never both.
    const pending = atividades.filter(({ concluida }) => !concluida);
    return {
      summary: `${oportunidade}${cliente ? `, com ${cliente},` : ""} está em ${etapa || "andamento"} e vale ${money(valor)}.${anotacoes.length ? ` Última anotação: ${anotacoes.at(-1)}` : ""}`,
      temperature: diasSemMovimento > 7 ? "fria" : probabilidade >= 60 ? "quente" : "morna",
      highlights: [
        ...(probabilidade >= 50 ? [`${probabilidade}% de chance nesta etapa`] : []),
        ...(pending.length ? [`Próximo passo marcado: ${pending[0].titulo}`] : []),
      ],
      risks: [
        ...(pending.length ? [] : ["Nenhum próximo passo marcado"]),
        ...(diasSemMovimento > 7 ? [`${diasSemMovimento} dias sem movimentação`] : []),
      ],
    };
  },
});

const nextStep = defineAi({
  id: "crm.deal.proximo_passo",
  title: "Próximo passo de oportunidades",
  instruction:
    "Sugira o próximo passo com o cliente: tipo (TASK, CALL, EMAIL, WHATSAPP ou MEETING), título curto, em quantos dias, uma mensagem pronta para o cliente e o motivo. Não invente fatos.",
  shape: { activityType: "CALL", title: "", dueInDays: 2, messageDraft: "", reasoning: "" },
  // Exactly 7 idle days still give WHATSAPP in 2 days; from 8 on it is a CALL in 1 day. Without a
  // greeting name the draft opens with a plain "Olá!", and with 0 idle days the reason leaves out
  // the waiting time.
  play: ({ oportunidade, cliente, tratamento, etapa, diasSemMovimento }: Facts) => ({
    activityType: diasSemMovimento > 7 ? "CALL" : "WHATSAPP",
    title: `Retomar contato${cliente ? ` com ${cliente}` : ""}`,
    dueInDays: diasSemMovimento > 7 ? 1 : 2,
    messageDraft: `Olá${tratamento && `, ${tratamento}`}! Ficou alguma dúvida sobre "${oportunidade}"? Posso ajudar com o próximo passo.`,
    reasoning: `A oportunidade está em ${etapa || "andamento"}${diasSemMovimento ? ` há ${diasSemMovimento} dias sem movimentação` : ""}.`,
  }),
});

rule(DealService.method.aiSummarize, async ({ id, additionalInstructions, aiIntegrationId: integrationId }, context) =>
  askAi(context, summary, factsOf(context, getDeal(context, id), additionalInstructions), { integrationId }),
);

rule(
  DealService.method.aiSuggestNextStep,
  async ({ id, additionalInstructions, aiIntegrationId: integrationId }, context) => {
    const answer = await askAi(context, nextStep, factsOf(context, getDeal(context, id), additionalInstructions), {
      integrationId,
    });
    // The answer is spread first so that the two corrected fields replace its own. The type passes
    // through `activityTypeOrTask`, since the AI writes it as free text, and a fraction such as
    // 1.6 days becomes 2.
    return {
      ...answer,
      activityType: activityTypeOrTask(answer.activityType),
      dueInDays: Math.round(answer.dueInDays),
    };
  },
);

// A request without `listRequest` hands `dealFilter` an empty object, so the report needs no
// filter to run.
rule(DealService.method.report, async ({ tipoRelatorio, listRequest = {} }, context) => ({
  response: await reportAnswer(context, {
    modulo: "crm_deal_relatorios",
    name: tipoRelatorio,
    filter: dealFilter(listRequest),
  }),
}));
