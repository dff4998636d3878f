/** Lessons, and the users' progress, which belongs to the person in whichever company he learns. */
import type { MessageJsonType } from "@bufbuild/protobuf";
import { TrainingService, type StepStatusJson, type UserProgressSchema } from "#schema/training/training_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { Context, groupOf } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { lessonModules, type Lesson } from "./lessons.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { members } from "../../core/notifications.ts";
import { rule } from "../../core/rules.ts";
import type { Store } from "../../core/store.ts";

/**
 * Stored records are found by this name, so changing it would leave the progress saved so far out
 * of reach.
 */
const PROGRESS = "gateway.Training";

/**
 * The latest answer to one lesson. A new answer replaces the old one, so no history is kept.
 */
interface Answer {
  status: StepStatusJson;
  feedback: string;
  /**
   * An ISO time in UTC, which sorts by date as plain text. `progressOf` relies on that.
   */
  at: string;
  /** The company in which the answer was given: only there the user's feedback can be read. */
  orgId: string;
}

/** Answers by lesson id. */
type Answers = Record<string, Answer | undefined>;

/**
 * A user who has not answered yet has no record and gets an empty object, so each lookup gives
 * undefined.
 */
const answersOf = (store: Store, userId: string) => (store.get(PROGRESS, "", userId)?.data ?? {}) as unknown as Answers;

/**
 * A skipped lesson counts as done, so a user can reach 100 percent without completing all.
 * "NOT_UNDERSTOOD" does not count.
 */
const isDone = (answer?: Answer) => answer?.status === "COMPLETED" || answer?.status === "SKIPPED";

/**
 * Without lessons the division would give NaN, hence the zero. 2 of 4 gives 50.
 */
const share = (part: number, whole: number) => (whole ? (part / whole) * 100 : 0);

/**
 * Takes the context first, so that the result can be handed straight to `filter`.
 */
const mayUse =
  (context: Context) =>
  ({ permission }: Lesson) =>
    !permission || context.canKey(permission);

rule(TrainingService.method.getByOrg, ({ orgModules = [] }, context) => {
  const answers = answersOf(context.store, context.user.id!);
  // The modules keep the order of `lessonModules`, whatever the order in the request.
  const modules = lessonModules
    .filter(({ code }) => orgModules.includes(code))
    .map(({ code, title, lessons }) => ({ moduleCode: code, title, lessons: lessons.filter(mayUse(context)) }))
    .filter(({ lessons }) => lessons.length);
  // Only visible lessons make up the whole, so an answer to a lesson the user may no longer see
  // does not count.
  const all = modules.flatMap(({ lessons }) => lessons);
  return {
    modules: modules.map(({ lessons, ...module }) => ({
      ...module,
      steps: lessons.map(({ permission: _, ...step }) => ({ step, userStatus: answers[step.id]?.status ?? "PENDING" })),
    })),
    percentage: share(all.filter(({ id }) => isDone(answers[id])).length, all.length),
  };
});

rule(TrainingService.method.saveProgress, ({ trainingProgress = {} }, context) => {
  const { stepId = "", status = "PENDING", feedback = "" } = trainingProgress;
  if (!lessonModules.some(({ lessons }) => lessons.some(({ id }) => id === stepId)))
    throw invalid("Esta aula não existe mais.", "stepId");
  // A missing status became "PENDING" above and is refused too, so an answer can be changed but
  // not withdrawn.
  if (status === "PENDING") throw invalid("Diga se a aula foi concluída, pulada ou não entendida.", "status");
  const { store, orgId, user } = context;
  const answer: Answer = { status, feedback: feedback.trim(), at: new Date().toISOString(), orgId };
  // The earlier answers are spread first: the new one wins for its own lesson and the others stay.
  store.put(PROGRESS, "", { id: user.id!, data: { ...answersOf(store, user.id!), [stepId]: answer } as JsonObject });
  return { trainingProgress: { stepId, status, feedback: answer.feedback } };
});

/**
 * Uses a context for the reported user, so that the lessons are those he may see, not those of
 * whoever reads the report. It counts lessons of all modules, as the report takes no list of
 * modules.
 */
function progressOf(company: Context, user: UserJson): MessageJsonType<typeof UserProgressSchema> {
  const answers = answersOf(company.store, user.id!);
  const own = new Context(company.store, { user, orgId: company.orgId });
  const lessons = lessonModules.flatMap((module) => module.lessons).filter(mayUse(own));
  const count = (status: StepStatusJson) => lessons.filter(({ id }) => answers[id]?.status === status).length;
  // The empty array drops lessons without an answer.
  const dates = lessons.flatMap(({ id }) => answers[id]?.at ?? []).sort();
  return {
    userId: user.id,
    name: user.name,
    groupName: groupOf(company.store, user, company.orgId)?.name,
    total: lessons.length,
    completed: count("COMPLETED"),
    skipped: count("SKIPPED"),
    percentage: share(lessons.filter(({ id }) => isDone(answers[id])).length, lessons.length),
    lastAnswer: dates.at(-1),
    doubts: lessons.flatMap(({ id, title }) => {
      // A doubt from another company keeps its title but loses its text.
      const answer = answers[id];
      if (answer?.status !== "NOT_UNDERSTOOD") return [];
      return [{ stepTitle: title, feedback: answer.orgId === company.orgId ? answer.feedback : "" }];
    }),
  };
}

rule(TrainingService.method.getReport, (_request, context) => ({
  users: members(context)
    .map((user) => progressOf(context, user))
    .sort((a, b) => a.name!.localeCompare(b.name!, "pt-BR")),
}));
