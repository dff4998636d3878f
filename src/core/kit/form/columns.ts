import { computed, onScopeDispose, ref, toValue, watch, type MaybeRefOrGetter, type Ref } from "vue";
import { type FormDefaults, USUAL_MIN_WIDTH } from "@/core/preferences/formDefaults";

export type ColumnCount = number | "auto";

export const DEFAULT_MIN_WIDTH = 280;

/** A positive number from a number or a text of digits; nothing for anything else. */
export function positive(value: unknown): number | undefined {
  const number = Number(value);
  return value != null && value !== "" && number > 0 ? number : undefined;
}

export const requestedColumns = (count: unknown): ColumnCount => Math.floor(positive(count) ?? 0) || "auto";

export function columnsFor(
  requested: ColumnCount,
  width: number | undefined,
  minColWidth: unknown,
  gap: unknown,
): ColumnCount {
  if (requested === "auto" || !width) return requested;
  const space = gap === undefined ? 12 : Number.parseFloat(String(gap)) || 0;
  const fitting = Math.floor((width + space) / ((positive(minColWidth) ?? DEFAULT_MIN_WIDTH) + space));
  return Math.min(requested, Math.max(1, fitting));
}

/** The number of columns of the screen, limited by the user's preference. */
export function usersColumns(count: unknown, preference?: Partial<FormDefaults>): ColumnCount {
  const wanted = requestedColumns(count);
  const most = requestedColumns(preference?.colCount);
  if (most === "auto" || wanted === "auto") return most === "auto" ? wanted : most;
  return Math.min(wanted, most);
}

/** The user's minimum column width; nothing if it still is the default. */
export function usersMinWidth(preference?: Partial<FormDefaults>): number | undefined {
  const width = positive(preference?.minColWidth);
  return width === USUAL_MIN_WIDTH ? undefined : width;
}

/** How many columns of at least `minColWidth` fit into the element, up to the wanted number. */
export function computeResponsiveColumns(
  element: Ref<HTMLElement | null | undefined>,
  colCount: MaybeRefOrGetter<unknown>,
  minColWidth?: MaybeRefOrGetter<number | undefined>,
  gap?: MaybeRefOrGetter<string | number | undefined>,
): Ref<ColumnCount> {
  const width = ref<number>();
  const observer =
    typeof ResizeObserver === "undefined"
      ? undefined
      : new ResizeObserver(([entry]) => {
          width.value = entry?.contentRect.width;
        });
  watch(
    element,
    (now, before) => {
      if (before) observer?.unobserve(before);
      if (now) observer?.observe(now);
    },
    { immediate: true, flush: "post" },
  );
  onScopeDispose(() => observer?.disconnect());
  return computed(() =>
    columnsFor(requestedColumns(toValue(colCount)), width.value, toValue(minColWidth), toValue(gap)),
  );
}

/** Equal columns, or as many of the least width as fit. */
export const gridTemplate = (columns: ColumnCount, minWidth: number): string =>
  columns === "auto" ? `repeat(auto-fit, minmax(min(100%, ${minWidth}px), 1fr))` : `repeat(${columns}, minmax(0, 1fr))`;

export type ScreenSize = "xs" | "sm" | "md" | "lg";

const sizeOf = (width: number): ScreenSize => (width < 768 ? "xs" : width < 992 ? "sm" : width < 1200 ? "md" : "lg");

/** The size of the window, kept current. */
export function useScreenSize(): Ref<ScreenSize> {
  const size = ref(sizeOf(window.innerWidth));
  const update = () => {
    size.value = sizeOf(window.innerWidth);
  };
  window.addEventListener("resize", update);
  onScopeDispose(() => window.removeEventListener("resize", update));
  return size;
}

/** CSS for a cell that spans several columns; nothing for a span of one. */
export function spanOf(colSpan: unknown, gridCols?: Ref<ColumnCount>): string | undefined {
  const wanted = Math.floor(positive(colSpan) ?? 1);
  const columns = gridCols?.value;
  const span = typeof columns === "number" ? Math.min(wanted, columns) : wanted;
  return span > 1 ? `span ${span}` : undefined;
}
