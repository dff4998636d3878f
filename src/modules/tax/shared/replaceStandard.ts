import { $confirm } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import type { StandardService } from "./StandardService";

interface Row {
  id?: string;
  padrao?: boolean;
}

/** A new row with the code of one that comes with the system takes its place in this company: only if that is meant. */
export async function mayReplaceStandard<T extends Row>(
  service: StandardService<T>,
  member: keyof T,
  record: T,
): Promise<boolean> {
  const code = String(record[member] ?? "");
  const [known] = record.id || !code ? [] : await service.crudListByIds([code]);
  if (!known?.padrao) return true;
  const question = `O código ${code} já vem com o sistema. Se você salvar, o seu passa a valer no lugar dele nesta empresa.`;
  const options = { confirmButtonText: "Substituir", cancelButtonText: "Cancelar", type: "warning" } as const;
  return agrees($confirm(question, "Substituir o código do sistema?", options));
}
