/** Settings that are stored as soon as they change, each by itself. */
import { ref, shallowReactive } from "vue";
import type { OperatorPreferencesJson } from "#schema/supportcenter/operator/operator_pb.js";
import { formatDatetime } from "@/core/format/dates";
import { getErrorMessage } from "@/core/services/errors";

interface PreferenceField<Value> {
  /** Path of the setting in the update mask. */
  path: string;
  /**
   * Wraps the value in a preferences object holding just this setting.
   */
  paraApi: (value: Value) => OperatorPreferencesJson;
}

type PreferenceFields<Values> = { [Key in keyof Values]: PreferenceField<Values[Key]> };

/**
 * Saves one setting at a time and puts it back if that fails. The caller changes values first and
 * then calls autoSavePreference with the key.
 */
export function useAutoSave<Values extends Record<string, unknown>>(
  fields: PreferenceFields<Values>,
  values: Values,
  save: (preferences: OperatorPreferencesJson, paths: string[]) => Promise<OperatorPreferencesJson>,
  saved: (preferences: OperatorPreferencesJson, field: keyof Values) => void,
) {
  const status = ref<{ tipo: "salvando" | "ok" | "erro"; texto: string }>();
  const saving = shallowReactive(new Set<keyof Values>());
  // The last values known to be saved. They are compared by identity, so an object or array must
  // be replaced, not changed in place, to be noticed.
  let stored = { ...values };

  /** A change that is made meanwhile goes right after. */
  async function autoSavePreference(key: keyof Values) {
    // The running loop picks the newer value up. If 2 is being saved and the user sets 3, the loop
    // then finds 3 !== 2 and saves again.
    if (saving.has(key)) return;
    saving.add(key);
    status.value = { tipo: "salvando", texto: "Salvando…" };
    try {
      while (values[key] !== stored[key]) {
        // Held across the await, so stored gets what was sent and not what the user has chosen
        // since.
        const value = values[key];
        const answer = await save(fields[key].paraApi(value), [fields[key].path]);
        stored[key] = value;
        saved(answer, key);
      }
      status.value = { tipo: "ok", texto: `Salvo às ${formatDatetime(new Date(), "HH:mm")}` };
    } catch (error) {
      console.warn("[SupportCenter Preferências] Falha ao salvar:", error);
      // Returns to the last saved value, which also discards a change made during the failed save.
      values[key] = stored[key];
      status.value = { tipo: "erro", texto: `Não foi possível salvar: ${getErrorMessage(error) || "tente de novo"}` };
    } finally {
      saving.delete(key);
    }
  }

  /** Marks the current values as saved. */
  const settle = () => void (stored = { ...values });
  return { status, saving, autoSavePreference, settle };
}
