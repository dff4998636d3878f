import { $showMessage } from "@/core/dialogs";
import { saveUserPreference } from "@/core/preferences/service";
import { useAppStore } from "@/core/stores/app";

/** Marks a report as a favourite of this user, or takes the mark away. It shows at once; a failed save takes it back. */
export async function toggleFavorite(nome: string): Promise<void> {
  const store = useAppStore();
  const before = store.userPreferences.favoriteReports ?? [];
  const favoriteReports = before.includes(nome) ? before.filter((name) => name !== nome) : [...before, nome];
  store.setUserPreferences({ favoriteReports });
  try {
    await saveUserPreference({ favoriteReports }, { skipDedup: true });
  } catch {
    store.setUserPreferences({ favoriteReports: before });
    $showMessage({ title: "Relatórios", type: "error", message: "Não foi possível salvar os relatórios principais." });
  }
}
