/** The window's title: what the page in front is called, behind how much waits for the user. */
let name = "";
let count = 0;

export const titleWithCount = (title: string, waiting: number): string => {
  const whole = Number.isFinite(waiting) ? Math.max(0, Math.floor(waiting)) : 0;
  return whole ? `(${whole}) ${title}`.trim() : title;
};

function show() {
  if (typeof document !== "undefined") document.title = titleWithCount(name, count);
}

export function setPageTitle(title: string): void {
  name = title;
  show();
}

/** Such as unread messages; 0 takes the number away. */
export function setTitleCount(waiting: number): void {
  if (waiting === count) return;
  count = waiting;
  if (name) show();
}
