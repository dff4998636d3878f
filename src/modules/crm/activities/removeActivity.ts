/*
 * Deletes one activity after a confirmation. A refusal returns false before any deletion is tried;
 * otherwise the deletion runs inside `useWork`, and what its `run` returns is the answer.
 */
import { useWork } from "@/core/dialogs/useWork";
import { $confirm } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { type Activity, ActivityService } from "../shared/ActivityService";

/** Asks first; true when it is gone. */
export async function removeActivity({ id, title }: Activity): Promise<boolean> {
  if (!(await agrees($confirm(`Excluir "${title}"?`, { title: "Excluir atividade", type: "warning" })))) return false;
  const work = useWork("Atividade", "notice");
  return work.run(() => new ActivityService().crudDelete(id), { failed: "Não foi possível excluir a atividade." });
}
