import { type Component, shallowRef } from "vue";
import { useLoad } from "@/core/dialogs/useLoad";
import { findScreen } from "@/core/screens";

async function find(name: string): Promise<Component> {
  const screen = (await findScreen(name)?.())?.default;
  if (!screen) throw new Error("Este cadastro não está disponível aqui.");
  return screen;
}

/** The screen of another register in a window; it comes to nothing when the window is closed before it is here. */
export function useOpenedScreen(isOpen: () => boolean) {
  const screen = shallowRef<Component>();
  const load = useLoad();

  /** The next register that is drawn takes what `prepare` leaves for it, so nothing else may come between. */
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
