import { useAppStore, type ScreenPreference, type UserPreferences } from "@/core/stores/app";
import { type CallOptions, ServiceTransport } from "@/core/services/ServiceTransport";
import { normalizeFormDefaults } from "./formDefaults";

/** What the server keeps for a user. The form layout travels flat, a screen's choices as JSON text. */
export interface PreferenceRecord extends Omit<UserPreferences, "formDefaults"> {
  formLabelLocation?: string;
  formColCount?: string;
  formMinColWidth?: number;
  formShowColonAfterLabel?: boolean;
  screens?: Record<string, { extra_json?: string }>;
}

const PATH = "/users/preferences";

function parseScreen(key: string, text?: string): ScreenPreference {
  try {
    return JSON.parse(text || "{}");
  } catch (error) {
    console.warn(`Preferências da tela "${key}" ilegíveis:`, error);
    return {};
  }
}

/** Puts a stored record into the application store. */
export function takeOverPreferences(record: PreferenceRecord): void {
  const store = useAppStore();
  const {
    screens = {},
    formLabelLocation,
    formColCount,
    formMinColWidth,
    formShowColonAfterLabel,
    ...preferences
  } = record;
  store.setUserPreferences({
    ...preferences,
    formDefaults: normalizeFormDefaults({
      labelMode: preferences.labelMode,
      labelLocation: formLabelLocation,
      colCount: formColCount,
      minColWidth: formMinColWidth,
      showColonAfterLabel: formShowColonAfterLabel,
    }),
  });
  for (const [key, entry] of Object.entries(screens)) {
    store.setScreenPreference(key, parseScreen(key, entry.extra_json));
  }
}

/** The user's stored preferences; an empty record when there are none. */
export async function getUserPreference(): Promise<PreferenceRecord> {
  const { data } = await new ServiceTransport().GET(PATH);
  return data || {};
}

/** Stores the given keys for the user; the others stay as they are. */
export async function saveUserPreference(preferences: PreferenceRecord, options?: CallOptions): Promise<void> {
  await new ServiceTransport().POST(PATH, preferences, options);
}
