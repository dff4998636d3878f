import { watchEffect } from "vue";

/** The window's title: the name of the page in front, after the number of waiting messages. */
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

/** Sets the page's name. A function is re-evaluated when what it reads changes, such as the system's name. */
export function setPageTitle(title: string | (() => string)): void {
  stopFollowing();
  stopFollowing = watchEffect(() => {
    name = typeof title === "string" ? title : title();
    show();
  });
}

/** Puts a number before the title, such as that of unread messages; 0 removes it. */
export function setTitleCount(waiting: number): void {
  if (waiting === count) return;
  count = waiting;
  if (name) show();
}
