/** AI functions that write texts for the form of an agent. */
import type { AgentJson, BusinessContextJson } from "#schema/ai/agent/agent_pb.js";
import { defineAi } from "./shared/askAi.ts";
import { sentence } from "./shared/words.ts";

/**
 * These keys go to the model as they are, and the instruction of suggestContext refers to sobre by
 * name. Rename them in both places together.
 */
interface Company {
  empresa: string;
  categoria: AgentJson["category"];
  /** What the user says about the company. */
  sobre: string;
}

/**
 * Categories without an entry, such as AGENT_CATEGORY_GENERAL, get the general pair given in play.
 */
const does: Partial<Record<NonNullable<AgentJson["category"]>, [task: string, topics: string]>> = {
  AGENT_CATEGORY_SUPPORT: ["Tira dúvidas dos clientes", "Entregas, trocas, pagamentos, horários"],
  AGENT_CATEGORY_SALES: [
    "Apresenta produtos e orienta quem quer comprar",
    "Produtos, preços, formas de pagamento, encomendas",
  ],
  AGENT_CATEGORY_SCHEDULING: ["Explica serviços e encaminha quem quer marcar", "Serviços, duração, preparo, horários"],
  AGENT_CATEGORY_FINANCIAL: ["Explica boletos e formas de pagar", "Boletos, vencimentos, Pix, notas fiscais"],
  AGENT_CATEGORY_MARKETING: ["Escreve posts e campanhas", "Novidades, datas comemorativas, bastidores, receitas"],
};

/**
 * Makes one line without closing dots or semicolons, so that the text fits inside another
 * sentence: " Pães e\n bolos. " becomes "Pães e bolos".
 */
const plainBrief = (text: string) =>
  text
    .trim()
    .replace(/\s+/g, " ")
    .replace(/[.;]+$/, "");

export const suggestContext = defineAi({
  id: "agente.contexto",
  title: "Contexto de um agente",
  instruction:
    "Sugira o contexto de um agente de IA que fala por esta empresa, a partir do nome, da categoria e do que foi contado em sobre. Não invente preços, prazos, endereços nem números. " +
    "description fica na terceira pessoa, com até 300 caracteres. toneOfVoice é uma destas palavras: Profissional, Descontraido, Inspirador, Humoristico. Deixe vazio o que não der para saber.",
  shape: {
    name: "",
    description: "",
    segment: "",
    targetAudience: "",
    toneOfVoice: "",
    valueProposition: "",
    productsServices: "",
    differentials: "",
    contentTopics: "",
  } satisfies BusinessContextJson,
  seconds: 55,
  // Builds the answer without a model, from fixed sentences and the user's own words. When sobre
  // is empty, segment and productsServices stay empty too, in line with the instruction to leave
  // unknown things blank.
  play: ({ empresa, categoria, sobre }: Company) => {
    const about = plainBrief(sobre);
    // A missing category is looked up as the general one, which has no entry, so both cases end at
    // the default pair.
    const [task, contentTopics] = does[categoria ?? "AGENT_CATEGORY_GENERAL"] ?? [
      "Responde a quem procura a empresa",
      "A empresa, seus produtos e como falar com ela",
    ];
    // For "Loja Sol" in support with "Pães e bolos, feitos no dia.", the description reads "Tira
    // dúvidas dos clientes da Loja Sol: Pães e bolos, feitos no dia." and the segment is drawn
    // from "Pães e bolos", the part before the first comma. The user's text is cut to 180 first,
    // which leaves room for the rest within 300.
    return {
      name: `Assistente ${empresa}`,
      description: `${task} da ${empresa}${about ? `: ${about.slice(0, 180)}` : ""}.`.slice(0, 300),
      segment: about ? sentence(about.split(/[.,;]/)[0]).slice(0, 200) : "",
      targetAudience: `Clientes da ${empresa} e quem ainda está conhecendo a empresa`,
      toneOfVoice:
        categoria === "AGENT_CATEGORY_MARKETING"
          ? "Inspirador"
          : categoria === "AGENT_CATEGORY_SALES"
            ? "Descontraido"
            : "Profissional",
      valueProposition: "Resposta clara e rápida, a qualquer hora",
      productsServices: about ? sentence(about) : "",
      differentials: "Atendimento próximo, com gente de verdade quando é preciso",
      contentTopics,
    };
  },
});

/** The built-in model's answer: the text of the request, changed for the wanted style. */
function rewrite(pedido: string): string {
  // The request is plain text, so its parts are found by their fixed wording. The description runs
  // until a blank line, the line "O que o agente faz" or the end. A part that isn't found becomes
  // an empty string.
  const [, text = ""] = /Descrição: ([\s\S]*?)(?:\n(?:O que o agente faz|\n)|$)/.exec(pedido) ?? [];
  // The name ends at a dot that closes its line, so a dot inside, as in "Dr. Sol", is kept.
  const [, name = ""] = /agente de IA chamado ([^\n]+?)\.(?:\n|$)/.exec(pedido) ?? [];
  const [, brief = ""] = /nas palavras de quem o criou: ([^\n]+)/.exec(pedido) ?? [];
  // Without a description, a sentence is made from the name and the brief: "Lia" and "Trocas e
  // entregas." give "Lia cuida de trocas e entregas."
  const sentences =
    (
      text.trim() ||
      `${name || "O agente"} ${brief ? `cuida de ${plainBrief(brief).toLowerCase()}` : "responde aos clientes da empresa"}.`
    ).match(/[^.!?]+[.!?]*/g) ?? [];
  // The style is looked for in the first line alone, so words in the description can't trigger it.
  // The order decides when several match: short wins over friendly, and friendly over detailed.
  if (/curt|diret|objetiv/i.test(pedido.split("\n")[0])) return sentence(sentences[0] ?? "");
  const whole = sentence(sentences.join(" "));
  if (/amig|próxim|acolhed/i.test(pedido.split("\n")[0]))
    return `${whole} Conversa com simpatia e chama uma pessoa quando é preciso.`;
  if (/detalh|complet/i.test(pedido.split("\n")[0]))
    return `${whole}${brief ? ` Cuida de ${plainBrief(brief).toLowerCase()}.` : ""} Responde com o que a empresa ensinou e passa o resto para a equipe.`;
  return whole;
}

export const rewriteText = defineAi({
  id: "agente.reescrever",
  title: "Textos reescritos",
  instruction: "Faça o que o pedido diz, somente com os fatos que ele traz. Em texto, responda só com o novo texto.",
  shape: { texto: "" },
  seconds: 55,
  // limite has no effect here; the rule that asks for the text cuts it to length afterwards.
  play: ({ pedido }: { pedido: string; limite: number }) => ({ texto: rewrite(pedido) }),
});
