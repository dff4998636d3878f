import { watchEffect } from "vue";

/** The window's title: what the page in front is called, behind how much waits for the user. */
let name = "";
let count = 0;

const titleWithCount = (title: string, waiting: number): string => {
  const whole = Number.isFinite(waiting) ? Math.max(0, Math.floor(waiting)) : 0;
  return whole ? `(${whole}) ${title}`.trim() : title;
};

function show() {
  if (typeof document !== "undefined") document.title = titleWithCount(name, count);
}

let stopFollowing = () => {};

/** A function is followed until the next title: the name of the system may come after the page. */
export function setPageTitle(title: string | (() => string)): void {
  stopFollowing();
  stopFollowing = watchEffect(() => {
    name = typeof title === "string" ? title : title();
    show();
  });
}

/** Puts a number before the title, such as that of unread messages; 0 takes it away. */
export function setTitleCount(waiting: number): void {
  if (waiting === count) return;
  count = waiting;
  if (name) show();
}
