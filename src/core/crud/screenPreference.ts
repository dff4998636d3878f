import { makeMutex } from "@/core/mutex";
import { getUserPreference, type PreferenceRecord, saveUserPreference } from "@/core/preferences/service";
import { type ScreenPreference, useAppStore } from "@/core/stores/app";

function readExtra(text: string | undefined): ScreenPreference {
  try {
    return JSON.parse(text || "{}") ?? {};
  } catch {
    return {};
  }
}

/** The record with a screen's choices changed; everything else in it stays. */
function withScreenPreference(record: PreferenceRecord, key: string, changes: ScreenPreference): PreferenceRecord {
  const entry = record.screens?.[key];
  const extra_json = JSON.stringify({ ...readExtra(entry?.extra_json), ...changes });
  return { ...record, screens: { ...record.screens, [key]: { ...entry, extra_json } } };
}

// Each save reads the record first, so two at once would undo one another.
const oneByOne = makeMutex();

/** Keeps choices for a screen: at once in the session, and with the user on the server. */
export function saveScreenPreference(key: string, changes: ScreenPreference): Promise<void> {
  useAppStore().setScreenPreference(key, changes);
  return oneByOne(async () =>
    saveUserPreference(withScreenPreference((await getUserPreference()) ?? {}, key, changes)),
  );
}

export function saveDefaultPreference(changes: PreferenceRecord): Promise<void> {
  return oneByOne(async () => saveUserPreference({ ...(await getUserPreference()), ...changes }));
}
