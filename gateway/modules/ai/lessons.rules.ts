/** Lessons of agents: answers to questions. They count only once people have accepted them. */
import { AgentSchema } from "#schema/ai/agent/agent_pb.js";
import { AgentLessonSchema, AgentLessonService, type AgentLessonJson } from "#schema/ai/agent/lesson/lesson_pb.js";
import { linhasLicoes, SHORTEST_LESSON } from "../../../src/modules/ai/shared/lessons.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { lessonKey } from "./shared/learning.ts";

const lessons = AgentLessonService.method;
const MOST_AT_ONCE = 500;
const LONGEST = 4000;

const recordsOf = (context: Context) => context.records(AgentLessonSchema);

/**
 * Spaces at the ends do not count towards the shortest length, and missing content is refused like
 * an empty one. Used for both new and changed lessons.
 */
function written(content = ""): string {
  const text = content.trim();
  if (text.length < SHORTEST_LESSON) throw invalid("Escreva a lição.", "agentLesson.content");
  return text;
}

rule(lessons.list, ({ filter = {}, ids = [], agentId, status }, context) => {
  // A missing agent or an unspecified status sets no condition; if both are given, a lesson must
  // meet both.
  const match = {
    ...(agentId && { agentId }),
    ...(status && status !== "AGENT_LESSON_STATUS_UNSPECIFIED" && { status }),
  };
  return { agentLessonList: recordsOf(context).list({ ...filter, ids: [...(filter.ids ?? []), ...ids], match }) };
});

rule(lessons.create, ({ agentLesson = {} }, context) => {
  const { agentId = "", title = "", content } = agentLesson;
  context.records(AgentSchema).get(agentId);
  // A lesson written by hand counts at once: its writer is entered as the one who accepted it, so
  // it needs no review.
  return {
    agentLesson: recordsOf(context).create({
      agentId,
      title: title.trim(),
      content: written(content),
      origin: "AGENT_LESSON_ORIGIN_MANUAL",
      ...used(context),
    }),
  };
});

rule(lessons.update, (request, _, generic) => {
  const { agentLesson = {}, updateMask } = request;
  // Without a mask the content is checked as well; with one, only if it is named. A mask of just
  // title therefore passes even though the request carries no content.
  const isContent = !updateMask?.paths?.length || updateMask.paths.includes("content");
  return generic(
    isContent ? { ...request, agentLesson: { ...agentLesson, content: written(agentLesson.content) } } : request,
  );
});

/** The accepted lesson on the same question, which this one would replace, also through later replacements. */
function rivalOf(context: Context, { id, replacedById, replacesId }: AgentLessonJson): AgentLessonJson | undefined {
  // Holds the lessons already visited, so links that run in a circle end the search instead of
  // repeating it forever.
  const seen = new Set([id]);
  // Starts at the lesson that replaced this one, or else at the one it is meant to replace.
  let other = recordsOf(context).find(replacedById || replacesId || "");
  // If A was replaced by B and B by C, the search for A starts at B, moves on to C and stops there
  // because C is accepted.
  while (other?.status === "AGENT_LESSON_STATUS_REPLACED" && !seen.has(other.id)) {
    seen.add(other.id);
    other = recordsOf(context).find(other.replacedById ?? "");
  }
  // A lesson that waits or was rejected is no rival, and neither is one already visited, such as
  // the lesson itself.
  return other && isUsed(other) && !seen.has(other.id) ? other : undefined;
}

/** Accepts a lesson; the agent uses it in place of the one that it replaces. */
function accept(context: Context, lesson: AgentLessonJson): AgentLessonJson {
  // The rival must be found before the writes, since it is reached through the links that they
  // change.
  const [records, { id = "" }, rival] = [recordsOf(context), lesson, rivalOf(context, lesson)];
  if (rival) records.update(rival.id!, { ...rival, status: "AGENT_LESSON_STATUS_REPLACED", replacedById: id });
  // Clearing the link turns the replacement round. If B had replaced A and A is accepted again, B
  // now points to A, and A must no longer point to B, or the two would form a circle.
  return records.update(id, { ...lesson, ...used(context), replacedById: "" });
}

const isUsed = ({ status }: AgentLessonJson) => status === "AGENT_LESSON_STATUS_ACCEPTED";
const used = ({ user }: Context) =>
  ({ status: "AGENT_LESSON_STATUS_ACCEPTED", reviewedByName: user.name }) as const satisfies AgentLessonJson;

rule(lessons.review, ({ ids = [], accept: isAccepted }, context) =>
  context.transaction(() => {
    const records = recordsOf(context);
    const { name: reviewedByName } = context.user;
    // An id sent twice is reviewed once. Each lesson is read after the changes of those before it,
    // so if two on the same question are accepted together, the later one stands.
    const reviewed = [...new Set(ids)].map((id): AgentLessonJson => {
      const lesson = records.get(id);
      if (isAccepted) return accept(context, lesson);
      return records.update(id, {
        ...lesson,
        status: "AGENT_LESSON_STATUS_REJECTED",
        reviewedByName,
        replacedById: "",
      });
    });
    return { agentLessonList: reviewed };
  }),
);

/** Imports lessons from a text; those that exist already are not added again. */
rule(lessons.import, ({ agentId = "", text }, context) => {
  context.records(AgentSchema).get(agentId);
  // The limits below are checked before the transaction, so a text that breaks one of them adds
  // nothing at all.
  const lines = linhasLicoes(text);
  if (!lines.length) throw invalid("Cole as lições, uma por linha.", "text");
  if (lines.length > MOST_AT_ONCE)
    throw invalid(`Importe até ${MOST_AT_ONCE} lições de cada vez. Este texto tem ${lines.length}.`, "text");
  const long = lines.findIndex((line) => line.length > LONGEST);
  // findIndex gives -1 if no line is too long; otherwise one is added because people count lines
  // from 1.
  if (long >= 0)
    throw invalid(
      `A lição da linha ${long + 1} passa de ${LONGEST.toLocaleString("pt-BR")} caracteres. Divida-a em duas.`,
      "text",
    );
  return context.transaction(() => {
    const records = recordsOf(context);
    // Accepted lessons go to the end, because the map below keeps the last of several with the
    // same key. A rejected twin thus cannot hide an accepted lesson and bring it in again.
    const before = records.list({ match: { agentId } }).sort((a, b) => Number(isUsed(a)) - Number(isUsed(b)));
    const known = new Map(before.map((lesson) => [lessonKey(lesson.content), lesson]));
    let imported = 0;
    for (const content of lines) {
      const key = lessonKey(content);
      const same = known.get(key);
      // Lines that are too short do not stop the import; they are counted as skipped, like those
      // already accepted.
      if (content.length < SHORTEST_LESSON || (same && isUsed(same))) continue;
      // Accept an equal lesson that waits for its review, or was out of use.
      const lesson = same
        ? accept(context, same)
        : records.create({ agentId, content, origin: "AGENT_LESSON_ORIGIN_IMPORT", ...used(context) });
      // Also catches repeats within the text: of three new lines, two of them equal, the second
      // twin finds the first accepted, so 2 are imported and 1 is skipped.
      known.set(key, lesson);
      imported++;
    }
    return { imported, skipped: lines.length - imported };
  });
});
