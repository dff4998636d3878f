/** What both sides know of the lessons of an agent. */
import type {
  AgentLessonJson,
  AgentLessonOriginJson,
  AgentLessonStatusJson,
} from "#schema/ai/agent/lesson/lesson_pb.js";

/**
 * The label names one lesson's status, the tab a group of them. The order here is the order of the
 * tabs.
 */
const statuses = [
  { status: "AGENT_LESSON_STATUS_SUGGESTED", label: "Aguardando revisão", tab: "Aguardando revisão" },
  { status: "AGENT_LESSON_STATUS_ACCEPTED", label: "Aceita", tab: "Aceitas" },
  { status: "AGENT_LESSON_STATUS_REJECTED", label: "Recusada", tab: "Recusadas" },
  { status: "AGENT_LESSON_STATUS_REPLACED", label: "Substituída", tab: "Substituídas" },
] as const satisfies readonly { status: AgentLessonStatusJson; label: string; tab: string }[];

const origins: Partial<Record<AgentLessonOriginJson, string>> = {
  AGENT_LESSON_ORIGIN_CONVERSATION: "Sugerida pela IA",
  AGENT_LESSON_ORIGIN_IMPORT: "Importada",
  AGENT_LESSON_ORIGIN_MANUAL: "Escrita pela equipe",
};

export const SHORTEST_LESSON = 3;

/**
 * An unknown or missing status gives an empty text, as an unknown origin does below.
 */
export const rotuloStatusLicao = (status?: string): string =>
  statuses.find((one) => one.status === status)?.label ?? "";
export const rotuloOrigemLicao = (origin?: string): string => origins[origin as AgentLessonOriginJson] ?? "";
export const abasLicoes = (): { status: AgentLessonStatusJson; label: string }[] =>
  statuses.map(({ status, tab }) => ({ status, label: tab }));

/**
 * A status that no lesson has is absent from the map, so readers must treat undefined as 0.
 * Lessons without a status aren't counted.
 */
export function contaPorStatus(lessons: readonly AgentLessonJson[]): Map<AgentLessonStatusJson, number> {
  const counts = new Map<AgentLessonStatusJson, number>();
  for (const { status } of lessons) if (status) counts.set(status, (counts.get(status) ?? 0) + 1);
  return counts;
}

export const linhasLicoes = (text = ""): string[] =>
  text
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter(Boolean);

/** A lesson stands in one line; those of a JSON file may have several. */
const textOf = (entry: unknown): string => {
  // The fallback to an empty object lets null, numbers and other odd entries be destructured; they
  // end up as empty text.
  const { content, licao } = (entry && typeof entry === "object" ? entry : {}) as {
    content?: unknown;
    licao?: unknown;
  };
  // A non-empty content wins over licao.
  const text =
    typeof entry === "string"
      ? entry
      : typeof content === "string" && content
        ? content
        : typeof licao === "string"
          ? licao
          : "";
  // Line breaks and the blanks around them shrink to one space, so "Duas \n linhas" becomes "Duas
  // linhas" and can't be split into two lessons later.
  return text.replace(/\s*\r?\n\s*/g, " ").trim();
};

/**
 * Turns a file into text with one lesson to a line, the form that linhasLicoes splits again.
 */
export function textoImportacao(fileName: string, text: string): string {
  if (!/\.json$/i.test(fileName)) return text;
  try {
    const document = JSON.parse(text) as unknown;
    const { agentLessonList, lessons, licoes } = (document ?? {}) as Record<string, unknown>;
    // Accepts a bare list or an object with a list under one of three names, the first that holds
    // a list winning. An object without any gives an empty text.
    const list = Array.isArray(document)
      ? (document as unknown[])
      : ([agentLessonList, lessons, licoes].find(Array.isArray) ?? []);
    return list.map(textOf).filter(Boolean).join("\n");
  } catch {
    // A .json file that can't be parsed is taken as plain text, so its lines can still be used.
    return text;
  }
}
