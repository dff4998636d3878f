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

/** The preferences with changed settings for one screen; all others stay. */
function withScreenPreference(record: PreferenceRecord, key: string, changes: ScreenPreference): PreferenceRecord {
  const entry = record.screens?.[key];
  const extra_json = JSON.stringify({ ...readExtra(entry?.extra_json), ...changes });
  return { ...record, screens: { ...record.screens, [key]: { ...entry, extra_json } } };
}

// A mutex: each save reads the preferences first, so two at once would undo each other.
const oneByOne = makeMutex();

/** Saves settings of a screen: at once in the session, and on the server for the user. */
export function saveScreenPreference(key: string, changes: ScreenPreference): Promise<void> {
  useAppStore().setScreenPreference(key, changes);
  return oneByOne(async () =>
    saveUserPreference(withScreenPreference((await getUserPreference()) ?? {}, key, changes)),
  );
}

export function saveDefaultPreference(changes: PreferenceRecord): Promise<void> {
  return oneByOne(async () => saveUserPreference({ ...(await getUserPreference()), ...changes }));
}
