/** The list of stages in its editor. */
import { toRaw } from "vue";
import type { EditedStage } from "@/modules/orders/AcompanhamentoService";

/** Takes the stage at `index` out and puts it in `offset` places further. */
export function moveStage(stages: EditedStage[], index: number, offset: number): void {
  const target = index + offset;
  if (!offset || target < 0 || target >= stages.length) return;
  const [stage] = stages.splice(index, 1);
  stages.splice(target, 0, stage!);
}

/** Keys that hold while the list is sorted; a stage that was not saved yet has no id to be known by. */
export function stageKeys(): (stage: EditedStage) => string {
  const keys = new WeakMap<EditedStage, string>();
  let count = 0;
  return (stage) => {
    if (stage.id) return stage.id;
    const own = toRaw(stage);
    if (!keys.has(own)) keys.set(own, `nova-${++count}`);
    return keys.get(own)!;
  };
}

/** Where a document can be sent from this stage: the saved ones of the same pipeline. */
export const targetsOf = (stage: EditedStage, stages: readonly EditedStage[] = []): EditedStage[] =>
  stages.filter((other) => other.id && other.id !== stage.id && toRaw(other) !== toRaw(stage));
