/** Whether the portal can be installed on this device, and the browser's own question for it. */
import { computed, ref, shallowRef } from "vue";

interface InstallPrompt extends Event {
  prompt(): Promise<void>;
  userChoice: Promise<{ outcome: "accepted" | "dismissed" }>;
}

const LATER = "portal_install_later";
const prompt = shallowRef<InstallPrompt>();
const isInstalled = ref(
  matchMedia("(display-mode: standalone)").matches || (navigator as { standalone?: boolean }).standalone === true,
);
const isPutOff = ref(Boolean(localStorage.getItem(LATER)));
/** Apple devices have no install prompt: people install from the browser's menu. */
const isByHand = /iphone|ipad|ipod/i.test(navigator.userAgent);

window.addEventListener("beforeinstallprompt", (event) => {
  // Hold the browser's prompt back: the company's settings say when to show it.
  event.preventDefault();
  prompt.value = event as InstallPrompt;
});
window.addEventListener("appinstalled", () => (isInstalled.value = true));

const canInstall = computed(() => !isInstalled.value && (isByHand || Boolean(prompt.value)));

async function install(): Promise<void> {
  const offer = prompt.value;
  if (!offer) return;
  await offer.prompt();
  const { outcome } = await offer.userChoice;
  // Each offer serves once.
  prompt.value = undefined;
  if (outcome === "accepted") isInstalled.value = true;
}

function putOff(): void {
  isPutOff.value = true;
  localStorage.setItem(LATER, "1");
}

export const useInstall = () => ({ canInstall, isByHand, isPutOff, install, putOff });
