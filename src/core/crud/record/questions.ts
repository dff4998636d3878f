import { $confirm } from "@/core/dialogs";
import type { DeleteWarning } from "@/core/services/BaseService";

/** What becomes of unsaved changes when the user leaves the record. */
export async function askAboutChanges(): Promise<"save" | "discard" | "stay"> {
  try {
    const answer = await $confirm("Existem alterações não salvas. O que deseja fazer?", {
      title: "Atenção",
      type: "warning",
      confirmButtonText: "Salvar e sair",
      confirmButtonIcon: "save",
      extraButtonText: "Sair sem salvar",
      extraButtonType: "danger",
      cancelButtonText: "Continuar editando",
    });
    return answer === "confirm" ? "save" : "discard";
  } catch {
    return "stay";
  }
}

let isAsking = false;
/** Asks before a deletion. Closing the question means no, as does a second click while the warning loads. */
export async function askToDelete(
  question: string,
  warning?: DeleteWarning | Promise<DeleteWarning>,
): Promise<boolean> {
  if (isAsking) return false;
  isAsking = true;
  const told = await Promise.resolve(warning).finally(() => (isAsking = false));
  const more = typeof told === "object" ? told : undefined;
  const text = [question, more?.text ?? told].filter(Boolean).join(" ");
  const answer = await $confirm(text, "Exclusão de Registro", {
    confirmButtonText: "Sim",
    cancelButtonText: "Não",
    extraButtonText: more?.look,
    type: "error",
  }).catch(() => "cancel");
  // The user wants to look at the details first: that is not a yes.
  if (answer === "extra") window.open(more!.to, "_blank", "noopener");
  return answer === "confirm";
}
