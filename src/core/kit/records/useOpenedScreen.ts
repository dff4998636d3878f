import { type Component, shallowRef } from "vue";
import { useLoad } from "@/core/dialogs/useLoad";
import { findScreen } from "@/core/screens";

async function find(name: string): Promise<Component> {
  const screen = (await findScreen(name)?.())?.default;
  if (!screen) throw new Error("Este cadastro não está disponível aqui.");
  return screen;
}

/** Loads another register's screen for a window; cancelled if the window is closed before. */
export function useOpenedScreen(isOpen: () => boolean) {
  const screen = shallowRef<Component>();
  const load = useLoad();

  /** Shows the screen. `prepare` leaves values for the next drawn register, so nothing may be drawn in between. */
  async function show(name: string, prepare = () => {}): Promise<void> {
    screen.value = undefined;
    const take = (found: Component) => {
      if (!isOpen()) return;
      prepare();
      screen.value = found;
    };
    await load.run(() => find(name), take, { failed: "O cadastro não pôde ser aberto." });
  }

  return { screen, load, show };
}
