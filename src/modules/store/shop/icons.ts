/*
 * Brings the icon styles in two parts: a first set with this module, and a second only when a
 * class that the store configured turns out to have no icon. The class names are watched as one
 * joined string, so the test runs at once and again when the configuration changes them.
 */
import "virtual:icons/used.css";
import { watch } from "vue";
import { useStoreConfigStore } from "./storeConfig";

const isKnown = (name: string): boolean => {
  const probe = Object.assign(document.createElement("i"), { className: name, hidden: true });
  // Styles are computed only for an element within the document, so the probe is attached briefly.
  document.body.append(probe);
  const { content } = getComputedStyle(probe, "::before");
  probe.remove();
  return content !== "none" && content !== "normal";
};

/** A store may have chosen icons that no page of ours names: then all of them come. */
export function loadIcons(): void {
  const store = useStoreConfigStore();
  const chosen = () =>
    [
      `ri-${store.config?.storeInfo?.itemIcon || "store-2-line"}`,
      store.noPhotoProductIconClass,
      store.noPhotoServiceIconClass,
      ...(store.config?.benefitItems ?? []).map(({ icon }) => icon ?? ""),
    ].filter(Boolean);
  watch(
    () => chosen().join(" "),
    () => void (chosen().every(isKnown) || import("virtual:icons/others.css")),
    { immediate: true },
  );
}
