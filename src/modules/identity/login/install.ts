import { ref } from "vue";
import { isPhoneApp } from "@/core/phoneApp";

/** The browser's own prompt, which it hands over once and only where the system can be installed. */
interface InstallPrompt extends Event {
  prompt(): Promise<unknown>;
}

const prompt = ref<InstallPrompt>();

addEventListener("beforeinstallprompt", (event) => {
  event.preventDefault();
  prompt.value = event as InstallPrompt;
});
addEventListener("appinstalled", () => (prompt.value = undefined));

const agent = navigator.userAgent;
// A tablet of this maker calls itself a desk computer.
const isApple = /iPhone|iPad/.test(agent) || (/Macintosh/.test(agent) && navigator.maxTouchPoints > 1);
export const isPhone = isApple || /Android/.test(agent);
const isInstalled = () => isPhoneApp() || matchMedia("(display-mode: standalone)").matches;

/** How to install by hand, if the browser has no prompt for it. */
export const manualSteps = isApple
  ? [
      "Toque em Compartilhar, na barra do navegador.",
      "Escolha “Adicionar à Tela de Início”.",
      "Toque em Adicionar: o sistema fica entre seus apps.",
    ]
  : [
      "Abra o menu do navegador (⋮).",
      "Escolha “Instalar app” ou “Adicionar à tela inicial”.",
      "Confirme: o sistema fica entre seus apps.",
    ];

export function useInstall() {
  return {
    prompt,
    /** On a desk computer only the browser knows whether it can install. */
    applies: () => !isInstalled() && (isPhone || Boolean(prompt.value)),
    async install() {
      await prompt.value?.prompt();
      // Browsers allow each prompt to be shown once.
      prompt.value = undefined;
    },
  };
}
