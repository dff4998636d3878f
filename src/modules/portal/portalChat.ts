import { onScopeDispose, watch } from "vue";

type Page = Window & { siteChat?: { remove: () => void } };

/** The company's chat beside the pages of whoever is signed in. It leaves with him: the next one has a chat of his own. */
export function usePortalChat(code: () => string): void {
  let script: HTMLScriptElement | undefined;
  const clear = () => {
    script?.remove();
    script = undefined;
    (window as Page).siteChat?.remove();
  };
  watch(
    code,
    (markup) => {
      clear();
      // A script that comes as markup does not run by itself.
      const src = new DOMParser().parseFromString(markup, "text/html").querySelector("script")?.src;
      if (!src) return;
      const own = (script = document.createElement("script"));
      own.src = src;
      // The script may arrive after the customer has left the page: remove the chat then.
      own.onload = () => own !== script && !script && (window as Page).siteChat?.remove();
      document.head.append(own);
    },
    { immediate: true },
  );
  onScopeDispose(clear);
}
