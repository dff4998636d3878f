import type { Component } from "vue";

export type ScreenLoader = () => Promise<{ default: Component }>;

const screens = new Map<string, ScreenLoader>();
const keyOf = (name: string) => name.toLowerCase();

/** Registers a screen that lookups and dialogs open by name. A name that exists keeps its first screen. */
export function registerScreen(name: string, loader: ScreenLoader): void {
  if (!screens.has(keyOf(name))) screens.set(keyOf(name), loader);
}

/** The screen of that name ("Person", "person", or a path that ends in it), or nothing when no module brought it. */
export function findScreen(name: string): ScreenLoader | undefined {
  return screens.get(keyOf(name)) ?? screens.get(keyOf(name.split("/").pop()!));
}
