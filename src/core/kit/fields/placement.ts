export interface Placement {
  left: number;
  top: number;
}

interface Size {
  width: number;
  height: number;
}

const GAP = 4;
const MARGIN = 8;

/** Places the box beside the anchor: on the wanted side if it fits or has more room, and within the window. */
export function placeBeside(
  anchor: { left: number; top: number; bottom: number },
  box: Size,
  screen: { innerWidth: number; innerHeight: number },
  side: "below" | "above" = "below",
): Placement {
  const room = { below: screen.innerHeight - anchor.bottom - GAP, above: anchor.top - GAP };
  const other = side === "below" ? "above" : "below";
  const chosen = room[side] >= box.height || room[side] >= room[other] ? side : other;
  const top = chosen === "below" ? anchor.bottom + GAP : anchor.top - GAP - box.height;
  const keep = (value: number, size: number, limit: number) => Math.max(MARGIN, Math.min(value, limit - size - MARGIN));
  return {
    left: keep(anchor.left, box.width, screen.innerWidth),
    top: keep(top, box.height, screen.innerHeight),
  };
}

/** Under the anchor, measured from the element that holds the box. */
export const placeInHost = (
  anchor: { left: number; bottom: number },
  host: { left: number; top: number },
): Placement => ({ left: anchor.left - host.left, top: anchor.bottom - host.top + GAP });
