/** Lets an AI draw lessons from people's answers. They wait for a review. */
import type { AgentJson } from "#schema/ai/agent/agent_pb.js";
import { AgentLessonSchema, type AgentLessonJson } from "#schema/ai/agent/lesson/lesson_pb.js";
import type { Context } from "../../../core/context.ts";
import { fold } from "../../../core/filter.ts";
import { askAi, defineAi } from "./askAi.ts";
import { termsOf } from "./knowledge.ts";
import { cutText } from "./words.ts";

/** Key of a lesson's text without accents, case and punctuation, to find duplicates. */
export const lessonKey = (text = ""): string =>
  fold(text)
    .replace(/[^a-z\d]+/g, " ")
    .trim();

/**
 * One message of a conversation, in the order in which it was sent: the built-in `play` takes the
 * line just before an answer as its question.
 */
interface TalkLine {
  de: "cliente" | "equipe";
  texto: string;
}

/** Whether a text is about one customer, and therefore no lesson for others. */
const isPersonal = (text: string): boolean =>
  /@|\d{6,}|\b\d{3}\.\d{3}\.\d{3}-\d{2}\b|\b(seu pedido|sua compra|seu cadastro|sua nota|seu boleto)\b/i.test(text);

const suggestLessons = defineAi({
  id: "agente.licoes",
  title: "Lições tiradas de conversas",
  instruction:
    "A equipe respondeu a este cliente. Tire da conversa até três lições curtas que sirvam para responder a outros clientes, nas palavras da empresa. Nada que valha só para este cliente: nomes, pedidos, documentos, endereços, valores combinados. " +
    "Em motivo, diga por que a lição ajuda; em trecho, copie as palavras da equipe de onde ela veio. Sem nada a aprender, responda com a lista vazia.",
  shape: { licoes: [{ titulo: "", licao: "", motivo: "", trecho: "" }] },
  seconds: 60,
  play: ({ conversa }: { conversa: TalkLine[] }) => {
    // A lesson comes from a team line directly after a customer's line with a question mark. The
    // answer needs 25 characters, no question and nothing personal. Of two team lines in a row
    // only the first can count, since the second follows the team.
    const licoes = conversa.flatMap(({ de, texto }, index) => {
      const question = conversa[index - 1];
      if (
        de !== "equipe" ||
        question?.de !== "cliente" ||
        texto.length < 25 ||
        !question.texto.includes("?") ||
        isPersonal(texto) ||
        texto.includes("?")
      )
        return [];
      const asked = question.texto.trim().replace(/\s+/g, " ");
      return [
        {
          titulo: cutText(asked, 80),
          licao: texto.trim(),
          motivo: `Um cliente perguntou: "${cutText(asked, 160)}"`,
          trecho: texto.trim(),
        },
      ];
    });
    return { licoes: licoes.slice(0, 3) };
  },
});

/**
 * Shared stems divided by those of the shorter text, from 0 to 1. "Posso trocar um vestido?" gives
 * "~troca" and "vesti", "Como trocar?" only "~troca", so the result is 1 / 1. Texts without stems
 * give 0, because the divisor is at least 1.
 */
const alikeness = (one: string, other: string): number => {
  const [a, b] = [new Set(termsOf(one)), new Set(termsOf(other))];
  const common = [...a].filter((term) => b.has(term)).length;
  return common / Math.max(1, Math.min(a.size, b.size));
};

/** Stores new lessons from a conversation for review; one on a known question is proposed as its replacement. */
export async function learnFrom(
  context: Context,
  agent: AgentJson,
  talk: TalkLine[],
  { caseId, caseNumber }: { caseId: string; caseNumber?: string },
): Promise<AgentLessonJson[]> {
  // The AI is asked before the transaction opens, so its answer is not awaited inside it. Only the
  // last 60 lines are sent.
  const { licoes } = await askAi(
    context,
    suggestLessons,
    { conversa: talk.slice(-60) },
    { integrationId: agent.integrationId },
  );
  return context.transaction(() => {
    const records = context.records(AgentLessonSchema);
    const known = records.list({ match: { agentId: agent.id } });
    // Lessons of every status count as known, so a text still waiting for review is not proposed
    // twice.
    const keys = new Set(known.map(({ content }) => lessonKey(content)));
    // The instruction merely asks for three lessons, so the limit is applied here too.
    return licoes.slice(0, 3).flatMap(({ titulo, licao, motivo, trecho }) => {
      const content = cutText(licao, 4000);
      if (content.length < 3 || keys.has(lessonKey(content))) return [];
      // Also stops a repetition within the same answer.
      keys.add(lessonKey(content));
      // Only an accepted lesson can be replaced, and both need a title. Four common stems out of
      // five reach the threshold of 0.8. The older lesson stays untouched here; the new one just
      // refers to it.
      const older = known.find(
        (lesson) =>
          lesson.status === "AGENT_LESSON_STATUS_ACCEPTED" &&
          lesson.title &&
          titulo &&
          alikeness(lesson.title, titulo) >= 0.8,
      );
      return [
        records.create({
          agentId: agent.id,
          title: cutText(titulo, 150),
          content,
          reason: cutText(motivo, 500),
          evidence: cutText(trecho, 2000),
          caseId,
          caseNumber,
          replacesId: older?.id,
          status: "AGENT_LESSON_STATUS_SUGGESTED",
          origin: "AGENT_LESSON_ORIGIN_CONVERSATION",
        }),
      ];
    });
  });
}
