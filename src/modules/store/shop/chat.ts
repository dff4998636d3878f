/** The chat of the store's own provider, on its own domain alone: what it runs shares that address with nothing else. */
const PLACE = "store-chat-widget";

type Page = Window & {
  jivo_api?: { open?: () => void };
  Tawk_API?: { maximize?: () => void };
  $crisp?: unknown;
  siteChat?: { open: () => void };
};

function clearChatWidget(): void {
  document.getElementById(PLACE)?.remove();
}

export function embedChatWidget({
  isOwnDomain,
  enableChat,
  chatEmbedCode,
}: {
  isOwnDomain: boolean;
  enableChat: boolean;
  chatEmbedCode: string;
}): void {
  clearChatWidget();
  if (!isOwnDomain || !enableChat || !chatEmbedCode) return;
  const place = document.createElement("div");
  place.id = PLACE;
  place.innerHTML = chatEmbedCode;
  document.body.append(place);
  // Scripts that came as markup do not run by themselves.
  for (const old of place.querySelectorAll("script")) {
    const script = document.createElement("script");
    for (const { name, value } of old.attributes)
      script.setAttribute(name, name === "src" && value.startsWith("//") ? `https:${value}` : value);
    if (!old.src) script.textContent = old.textContent;
    old.replaceWith(script);
  }
}

export function openStoreChat({ enableChat, chatProvider }: { enableChat: boolean; chatProvider: string }): void {
  if (!enableChat) return;
  const page = window as Page;
  const provider = chatProvider.toLowerCase();
  try {
    // The company's own chat.
    if (page.siteChat) page.siteChat.open();
    else if (provider === "jivochat") page.jivo_api?.open?.();
    else if (provider === "tawk") page.Tawk_API?.maximize?.();
    else if (provider === "crisp" && Array.isArray(page.$crisp)) page.$crisp.push(["do", "chat:open"]);
  } catch (failure) {
    console.error("Falha ao abrir chat do provedor:", failure);
  }
}
