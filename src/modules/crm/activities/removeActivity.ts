import { $confirm, $showMessage } from "@/core/dialogs";
import { getErrorMessage } from "@/core/services/errors";
import { type Activity, ActivityService } from "../shared/ActivityService";

/** Asks first; true when it is gone. */
export async function removeActivity({ id, title }: Activity): Promise<boolean> {
  const answer = await $confirm(`Excluir "${title}"?`, { title: "Excluir atividade", type: "warning" }).catch(
    () => "cancel",
  );
  if (answer !== "confirm") return false;
  try {
    await new ActivityService().crudDelete(id);
    return true;
  } catch (failure) {
    $showMessage({
      title: "Atividade",
      type: "error",
      message: getErrorMessage(failure, "Não foi possível excluir a atividade."),
    });
    return false;
  }
}
