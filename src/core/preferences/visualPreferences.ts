/*
 * Converts the visual preferences between the application store, the screen that edits them and
 * the server's record. The screen's state starts from the store with gaps filled, and both
 * conversions back start from that state. The plain choices pass through one shared list of names;
 * the form layout and the home dashboards are converted separately.
 */
import type { UserPreferences } from "@/core/stores/app";
import { type FormDefaults, normalizeFormDefaults } from "./formDefaults";
import type { PreferenceRecord } from "./service";

/** The preferences in the form of their screen. */
export interface VisualState extends Omit<UserPreferences, "formDefaults" | "hideHomeDashboards"> {
  formDefaults: FormDefaults;
  /**
   * The stored flag reversed: a missing `hideHomeDashboards` means that they are shown.
   */
  showHomeDashboards: boolean;
}

/**
 * A choice missing from this list is neither loaded, stored nor sent. The type check rejects
 * unknown names but does not notice an omission.
 */
const EDITED = [
  "theme",
  "density",
  "menuMode",
  "editorStylingMode",
  "labelMode",
  "defaultCrudViewMode",
  "crudButtonDisplay",
  "crudButtonStyle",
  "crudToolbarPosition",
  "gridRowActions",
] as const satisfies (keyof UserPreferences)[];

const edited = (source: UserPreferences): UserPreferences =>
  Object.fromEntries(EDITED.map((name) => [name, source[name]]));

/**
 * The stored values must come after the defaults, and empty ones are dropped first, or they would
 * overwrite them: an undefined density stays "comfortable", "compact" replaces it. `theme` and the
 * three `crud…` choices have no default here and stay absent when unset.
 */
export const stateOf = (preferences: UserPreferences): VisualState => ({
  density: "comfortable",
  menuMode: "groups",
  editorStylingMode: "outlined",
  labelMode: "outside",
  gridRowActions: "always",
  defaultCrudViewMode: "overlay",
  ...Object.fromEntries(Object.entries(edited(preferences)).filter(([, value]) => value)),
  formDefaults: normalizeFormDefaults(preferences.formDefaults),
  showHomeDashboards: !preferences.hideHomeDashboards,
});

/** Converts the screen's state for the application store. */
export const toPreferences = (state: VisualState): UserPreferences => ({
  ...edited(state),
  hideHomeDashboards: !state.showHomeDashboards,
  formDefaults: normalizeFormDefaults({ ...state.formDefaults, labelMode: state.labelMode }),
});

/** Converts the screen's state for the server, with the form layout flat. */
export const toRecord = (state: VisualState): PreferenceRecord => ({
  ...edited(state),
  formLabelLocation: state.formDefaults.labelLocation,
  formColCount: String(state.formDefaults.colCount),
  formMinColWidth: Number(state.formDefaults.minColWidth) || 0,
  formShowColonAfterLabel: Boolean(state.formDefaults.showColonAfterLabel),
  hideHomeDashboards: !state.showHomeDashboards,
});
