/** Where the keyboard on the screen lies over the page instead of making it smaller, as on iPhones, `--keyboard` is its height. */
const view = globalThis.visualViewport;

function measure() {
  const covered = innerHeight - view!.height * view!.scale - view!.offsetTop;
  document.documentElement.style.setProperty("--keyboard", `${Math.max(0, Math.round(covered))}px`);
}
view?.addEventListener("resize", measure);
view?.addEventListener("scroll", measure);
