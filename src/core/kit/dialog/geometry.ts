import type { CSSProperties } from "vue";

export interface DialogPosition {
  /** Point of the dialog, in words: "center", "left top", "right bottom" … */
  my?: string;
  /** Point of the window that it meets. */
  at?: string;
  of?: string;
  /** Pixels, "10 20" or {x, y}. */
  offset?: string | { x?: number; y?: number };
}

export interface SavedGeometry {
  position?: DialogPosition;
  width?: string;
  height?: string;
}

const text = (value: unknown) => (typeof value === "string" && value ? value : undefined);

/** A position is always measured against the window; what it leaves open comes from the dialog's own `position`. */
export function windowPosition(position: unknown, base?: DialogPosition): DialogPosition | undefined {
  if (!position || typeof position !== "object") return base;
  const { my, at, offset } = position as DialogPosition;
  return {
    ...base,
    my: text(my) || base?.my || "center",
    at: text(at) || base?.at || "center",
    of: "window",
    ...(offset && { offset: typeof offset === "string" ? offset : `${offset.x ?? 0} ${offset.y ?? 0}` }),
  };
}

const share = (point: string | undefined, start: string, end: string) => {
  const words = (point ?? "").toLowerCase().split(/\s+/);
  return words.includes(start) ? 0 : words.includes(end) ? 100 : 50;
};

/** The position as CSS. `translate` stays apart from the `transform` with which the user moves the dialog. */
export function positionStyle(position: DialogPosition | undefined): CSSProperties | undefined {
  if (!position) return undefined;
  const offset = position.offset ?? "";
  const [x, y] = typeof offset === "string" ? offset.split(/[\s,]+/).map(Number) : [offset.x, offset.y];
  return {
    position: "absolute",
    margin: "0",
    left: `calc(${share(position.at, "left", "right")}% + ${x || 0}px)`,
    top: `calc(${share(position.at, "top", "bottom")}% + ${y || 0}px)`,
    translate: `-${share(position.my, "left", "right")}% -${share(position.my, "top", "bottom")}%`,
  };
}

/** Moves a position saved on a larger screen, so that the whole dialog is visible. */
function inSight(position: DialogPosition | undefined, width = "", height = ""): DialogPosition | undefined {
  if (position?.at !== "left top" || typeof position.offset !== "string") return position;
  const [x = 0, y = 0] = position.offset.split(" ").map(Number);
  const keep = (corner: number, size: string, room: number) =>
    Math.max(0, Math.min(corner, room - (Number.parseInt(size) || 0)));
  return cornerAt({ left: keep(x, width, window.innerWidth), top: keep(y, height, window.innerHeight) });
}

/** Where and how large the user left the dialog; nothing when there is no readable record. */
export function loadGeometry(key: string): SavedGeometry | undefined {
  try {
    const saved = JSON.parse(localStorage.getItem(key) ?? "null") as SavedGeometry | null;
    if (!saved || typeof saved !== "object") return undefined;
    const [width, height] = [text(saved.width), text(saved.height)];
    return { position: inSight(saved.position, width, height), width, height };
  } catch {
    return undefined;
  }
}

type Rect = Pick<DOMRect, "left" | "top" | "width" | "height">;

export const cornerAt = ({ left, top }: Pick<Rect, "left" | "top">): DialogPosition => ({
  my: "left top",
  at: "left top",
  of: "window",
  offset: `${Math.round(left)} ${Math.round(top)}`,
});

export const sizeOf = ({ width, height }: Pick<Rect, "width" | "height">) => ({
  width: `${Math.round(width)}px`,
  height: `${Math.round(height)}px`,
});

export function saveGeometry(key: string, rect: Rect): void {
  if (!rect.width || !rect.height) return;
  try {
    localStorage.setItem(key, JSON.stringify({ position: cornerAt(rect), ...sizeOf(rect) }));
  } catch (error) {
    // Storage is full or blocked: the position is not remembered.
    console.warn("Posição da janela não guardada:", error);
  }
}
