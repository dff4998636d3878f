/*
 * Shows the user's preferences as classes on the root element. A map of class names to booleans is
 * built from the preferences, and each class is then toggled to its value, so a class left by an
 * earlier choice goes away.
 */
import type { UserPreferences } from "@/core/stores/app";
import "./appearance.css";

/**
 * Any other style, such as "outlined", sets neither class.
 */
const fieldStyles = ["filled", "underlined"];

/** The classes on the root element by which the whole page follows the user's preferences. */
function appearanceClasses(preferences: UserPreferences): Record<string, boolean> {
  const { density, editorStylingMode, labelMode, gridRowActions, formDefaults } = preferences;
  // Labels at the left rule out the border, even when the label mode is "static".
  const isLeft = formDefaults?.labelLocation === "left";
  return {
    dense: density === "compact",
    ...Object.fromEntries(fieldStyles.map((style) => [`fields-${style}`, editorStylingMode === style])),
    "labels-left": isLeft,
    "labels-border": !isLeft && labelMode === "static",
    "labels-colon": Boolean(formDefaults?.showColonAfterLabel),
    "row-actions-hover": gridRowActions === "hover",
  };
}

export function applyAppearance(preferences: UserPreferences): void {
  for (const [name, isOn] of Object.entries(appearanceClasses(preferences)))
    document.documentElement.classList.toggle(name, isOn);
}
