import type { GetByOrgResponseJson, ModuleJson, StepEntryJson } from "#schema/training/training_pb.js";

export interface ShownLesson {
  module: ModuleJson;
  /** Missing in a module without lessons. */
  entry?: StepEntryJson;
}

const isOpen = ({ userStatus }: StepEntryJson) => userStatus !== "COMPLETED" && userStatus !== "SKIPPED";

/**
 * The lesson to show: the one that was shown, else the first that is open. `answered` is the lesson that the user has
 * just dealt with; it comes again only when nothing else is open.
 */
export function chooseLesson(
  { modules = [] }: GetByOrgResponseJson,
  { shown = "", answered = "" } = {},
): ShownLesson | undefined {
  const lessons = modules.flatMap((module) => (module.steps ?? []).map((entry) => ({ module, entry })));
  const open = lessons.filter(({ entry }) => isOpen(entry));
  return (
    lessons.find(({ entry }) => shown && entry.step?.id === shown) ??
    open.find(({ entry }) => entry.step?.id !== answered) ??
    open[0] ??
    (modules[0] && { module: modules[0], entry: modules[0].steps?.[0] })
  );
}

/** How many lessons of a module are done, as "2 de 4". */
export function progressText({ steps = [] }: ModuleJson): string {
  return `${steps.filter((entry) => !isOpen(entry)).length} de ${steps.length}`;
}
