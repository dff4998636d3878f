/** Merges the changes that two people made to the stages of one pipeline at the same time. */
import type { StageJson } from "#schema/acompanhamento/acompanhamento_pb.js";

/** Stored stages leave out what is empty. */
const isEmpty = (value: unknown) => !value || (Array.isArray(value) && !value.length);
const text = (value: unknown) =>
  JSON.stringify(value, (_name, member: unknown) => (isEmpty(member) ? undefined : member)) ?? "";
const isSame = (a: unknown, b: unknown) => text(a) === text(b);
const isUnchanged = (stage: StageJson, base: StageJson = {}) =>
  (Object.keys({ ...base, ...stage }) as (keyof StageJson)[]).every((name) => isSame(stage[name], base[name]));
const find = (stages: readonly StageJson[], id: string | undefined) =>
  id ? stages.find((stage) => stage.id === id) : undefined;

/** Merges a stage member by member: changes by the sender win over the stored values. */
function mergedStage(base: StageJson | undefined, stored: StageJson | undefined, sent: StageJson): StageJson {
  if (!base || !stored) return sent;
  const members = new Set([...Object.keys(stored), ...Object.keys(sent)]) as Set<keyof StageJson>;
  return Object.fromEntries(
    [...members].map((name) => [name, isSame(sent[name], base[name]) ? stored[name] : sent[name]]),
  );
}

/** Inserts missing stages, each after the one that precedes it in its own list. */
function withOthers(
  list: readonly StageJson[],
  others: readonly StageJson[],
  isMissing: (stage: StageJson) => boolean,
): StageJson[] {
  const result = [...list];
  others.forEach((stage, index) => {
    if (!isMissing(stage)) return;
    const before = others
      .slice(0, index)
      .findLast((other) => result.some((own) => own === other || (own.id && own.id === other.id)));
    const place = before ? result.findIndex((own) => own === before || (own.id && own.id === before.id)) + 1 : 0;
    result.splice(place, 0, stage);
  });
  return result;
}

/** Three-way merge; `base` is the state from which the sender started. */
export function mergeStages(
  base: readonly StageJson[],
  stored: readonly StageJson[],
  sent: readonly StageJson[],
): StageJson[] {
  const kept = sent
    // Drop stages that a colleague has deleted, unless the sender changed them.
    .filter((stage) => !stage.id || find(stored, stage.id) || !isUnchanged(stage, find(base, stage.id)))
    .map((stage) => mergedStage(find(base, stage.id), find(stored, stage.id), stage));
  const isNew = (stage: StageJson) => !find(base, stage.id) && !find(sent, stage.id);
  const order = (stages: readonly StageJson[]) =>
    stages.flatMap(({ id }) => (find(base, id) && find(sent, id) && find(stored, id) ? id : []));
  // If the sender has not reordered the stages, the stored order counts.
  if (!isSame(order(sent), order(base))) return withOthers(kept, stored, isNew);
  const there = stored.flatMap((stage) => find(kept, stage.id) ?? (isNew(stage) ? stage : []));
  return withOthers(there, kept, (stage) => !there.includes(stage));
}
