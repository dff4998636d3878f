import { useWork } from "@/core/dialogs/useWork";
import { isSure } from "@/core/dialogs/isSure";
import { type Activity, ActivityService } from "../shared/ActivityService";

/** Asks first; true when it is gone. */
export async function removeActivity({ id, title }: Activity): Promise<boolean> {
  if (!(await isSure(`Excluir "${title}"?`, { title: "Excluir atividade", type: "warning" }))) return false;
  const work = useWork("Atividade", "notice");
  return work.run(() => new ActivityService().crudDelete(id), { failed: "Não foi possível excluir a atividade." });
}
