/** What agents learn. Only people decide which lessons count. */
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

function written(content = ""): string {
  const text = content.trim();
  if (text.length < SHORTEST_LESSON) throw invalid("Escreva a lição.", "agentLesson.content");
  return text;
}

rule(lessons.list, ({ filter = {}, ids = [], agentId, status }, context) => {
  const match = {
    ...(agentId && { agentId }),
    ...(status && status !== "AGENT_LESSON_STATUS_UNSPECIFIED" && { status }),
  };
  return { agentLessonList: recordsOf(context).list({ ...filter, ids: [...(filter.ids ?? []), ...ids], match }) };
});

rule(lessons.create, ({ agentLesson = {} }, context) => {
  const { agentId = "", title = "", content } = agentLesson;
  context.records(AgentSchema).get(agentId);
  return {
    agentLesson: recordsOf(context).create({
      agentId,
      title: title.trim(),
      content: written(content),
      status: "AGENT_LESSON_STATUS_ACCEPTED",
      origin: "AGENT_LESSON_ORIGIN_MANUAL",
      reviewedByName: context.user.name,
    }),
  };
});

rule(lessons.update, (request, _, generic) => {
  const { agentLesson = {}, updateMask } = request;
  const isContent = !updateMask?.paths?.length || updateMask.paths.includes("content");
  return generic(
    isContent ? { ...request, agentLesson: { ...agentLesson, content: written(agentLesson.content) } } : request,
  );
});

rule(lessons.review, ({ ids = [], accept }, context) =>
  context.transaction(() => {
    const records = recordsOf(context);
    const { name: reviewedByName } = context.user;
    const reviewed = [...new Set(ids)].map((id): AgentLessonJson => {
      const lesson = records.get(id);
      const before = accept && lesson.replacesId ? records.find(lesson.replacesId) : undefined;
      if (before?.status === "AGENT_LESSON_STATUS_ACCEPTED")
        records.update(before.id!, { ...before, status: "AGENT_LESSON_STATUS_REPLACED", replacedById: id });
      return records.update(id, {
        ...lesson,
        status: accept ? "AGENT_LESSON_STATUS_ACCEPTED" : "AGENT_LESSON_STATUS_REJECTED",
        reviewedByName,
        replacedById: "",
      });
    });
    return { agentLessonList: reviewed };
  }),
);

/** The same text again adds nothing, so a file may be sent twice. */
rule(lessons.import, ({ agentId = "", text }, context) => {
  context.records(AgentSchema).get(agentId);
  const lines = linhasLicoes(text);
  if (!lines.length) throw invalid("Cole as lições, uma por linha.", "text");
  if (lines.length > MOST_AT_ONCE)
    throw invalid(`Importe até ${MOST_AT_ONCE} lições de cada vez. Este texto tem ${lines.length}.`, "text");
  const long = lines.findIndex((line) => line.length > LONGEST);
  if (long >= 0)
    throw invalid(
      `A lição da linha ${long + 1} passa de ${LONGEST.toLocaleString("pt-BR")} caracteres. Divida-a em duas.`,
      "text",
    );
  return context.transaction(() => {
    const records = recordsOf(context);
    const known = new Set(records.list({ match: { agentId } }).map(({ content }) => lessonKey(content)));
    let imported = 0;
    for (const content of lines) {
      const key = lessonKey(content);
      if (content.length < SHORTEST_LESSON || known.has(key)) continue;
      known.add(key);
      records.create({
        agentId,
        content,
        status: "AGENT_LESSON_STATUS_ACCEPTED",
        origin: "AGENT_LESSON_ORIGIN_IMPORT",
        reviewedByName: context.user.name,
      });
      imported++;
    }
    return { imported, skipped: lines.length - imported };
  });
});
