import { $confirm } from "@/core/dialogs";
import { useWork } from "@/core/dialogs/useWork";
import { type Activity, ActivityService } from "../shared/ActivityService";

/** Asks first; true when it is gone. */
export async function removeActivity({ id, title }: Activity): Promise<boolean> {
  const answer = await $confirm(`Excluir "${title}"?`, { title: "Excluir atividade", type: "warning" }).catch(
    () => "cancel",
  );
  if (answer !== "confirm") return false;
  const work = useWork("Atividade", "notice");
  return work.run(() => new ActivityService().crudDelete(id), { failed: "Não foi possível excluir a atividade." });
}
