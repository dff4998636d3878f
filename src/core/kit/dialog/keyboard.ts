/** Sets `--keyboard` to the height of the on-screen keyboard where it covers the page, as on iPhones. */
const view = globalThis.visualViewport;

function measure() {
  const covered = innerHeight - view!.height * view!.scale - view!.offsetTop;
  document.documentElement.style.setProperty("--keyboard", `${Math.max(0, Math.round(covered))}px`);
}
view?.addEventListener("resize", measure);
view?.addEventListener("scroll", measure);
