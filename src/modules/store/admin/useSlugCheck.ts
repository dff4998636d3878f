/*
 * Follows a slug while it is typed and keeps a reactive status that tells whether it can be used.
 * start sets the slug the store already has; change settles what it can locally and asks the given
 * check about the rest after a pause. Both first cancel whatever is still pending.
 */
import { onScopeDispose, reactive } from "vue";
import { normalizeSlug, slugFault } from "../shared/slug";

interface SlugStatus {
  state: "idle" | "checking" | "available" | "unavailable";
  message: string;
}
const WAIT_MS = 400;

/** Tells while an address is typed whether it is free. Only the last text is asked for, and only its answer counts. */
export function useSlugCheck(
  check: (slug: string, exclude: string) => Promise<{ available: boolean; reason?: string }>,
) {
  const status = reactive<SlugStatus>({ state: "idle", message: "" });
  let loaded = "";
  let clock: ReturnType<typeof setTimeout> | undefined;
  // Goes up with each stop, which makes answers already on their way out of date.
  let turn = 0;
  const say = (state: SlugStatus["state"], message = "") => Object.assign(status, { state, message });
  // Clearing the timer is not enough: a call already sent can't be taken back, so the turn changes
  // as well.
  const stop = () => {
    clearTimeout(clock);
    turn++;
  };
  const asLoaded = () => (loaded ? say("available", "Slug atual da loja") : say("idle"));

  function start(slug?: string): void {
    stop();
    loaded = normalizeSlug(slug);
    asLoaded();
  }
  function change(typed: string, id = ""): void {
    stop();
    const slug = normalizeSlug(typed);
    // The store's own slug would be taken, by itself, so it is not asked for.
    if (slug === loaded) return void asLoaded();
    if (!slug) return void say("idle");
    const fault = slugFault(slug);
    if (fault) return void say("unavailable", fault);
    say("checking", "Verificando disponibilidade...");
    // Kept from before the wait, to compare with the turn when the answer arrives.
    const mine = turn;
    clock = setTimeout(async () => {
      const { available, reason } = await check(slug, id);
      if (mine !== turn) return;
      if (available) say("available", "Slug disponível");
      else say("unavailable", reason || "Slug indisponível");
    }, WAIT_MS);
  }
  // Without this a timer could still fire after its component is gone.
  onScopeDispose(stop);
  return { status, start, change };
}
