/*
 * Lists, reviews, creates, corrects, deletes and imports the lessons of an agent. Each method
 * passes its call to the inherited `call` with a time limit of its own and unwraps the answer.
 * Failures are not caught here, so they reach the caller.
 */
import { AgentLessonService as calls } from "#schema/ai/agent/lesson/lesson_calls.js";
import type {
  AgentLessonJson,
  AgentLessonStatusJson,
  ImportAgentLessonsResponseJson,
} from "#schema/ai/agent/lesson/lesson_pb.js";
import { BaseService } from "@/core/services/BaseService";

const PATIENCE = 30_000;
/**
 * An import takes a whole text at once and is given twice the time of the other calls.
 */
const IMPORT_PATIENCE = 60_000;

/** What an agent has learnt. */
export class AgentLessonService extends BaseService<AgentLessonJson> {
  override filterModule = "ai.agent.lesson";

  async listar(
    agentId: string,
    { status, main = "", limit = 500 }: { status?: AgentLessonStatusJson | ""; main?: string; limit?: number } = {},
  ): Promise<AgentLessonJson[]> {
    // An empty or missing status is left out of the request instead of being sent as "".
    const request = { agentId, ...(status && { status }), filter: { main, limit } };
    return (await this.call(calls.list, request, { timeout: PATIENCE, skipDedup: true })).agentLessonList ?? [];
  }

  async revisar(ids: string[], accept: boolean): Promise<AgentLessonJson[]> {
    return (await this.call(calls.review, { ids, accept }, { timeout: PATIENCE })).agentLessonList ?? [];
  }

  async criar(agentId: string, title = "", content = ""): Promise<AgentLessonJson> {
    return (await this.call(calls.create, { agentLesson: { agentId, title, content } }, { timeout: PATIENCE }))
      .agentLesson!;
  }

  async corrigir(id: string, { title, content }: { title: string; content: string }): Promise<AgentLessonJson> {
    // The mask names just title and content, so the other members of the lesson, such as its
    // status, are not part of the update.
    return (
      await this.call(
        calls.update,
        { id, agentLesson: { id, title, content }, updateMask: { paths: ["title", "content"] } },
        { timeout: PATIENCE },
      )
    ).agentLesson!;
  }

  async excluir(id: string): Promise<boolean> {
    await this.call(calls.delete, { id }, { timeout: PATIENCE });
    // True means only that the call came back; a failed one throws before this line.
    return true;
  }

  async importar(agentId: string, text: string): Promise<ImportAgentLessonsResponseJson> {
    return (await this.call(calls.import, { agentId, text }, { timeout: IMPORT_PATIENCE })) ?? {};
  }
}
