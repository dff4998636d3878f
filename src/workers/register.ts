/** What keeps the system on this device and installs it there. Nobody waits for it, so the page comes first. */
const HEAD_START = 1000;

function addManifest() {
  // A company's brand may have brought its own.
  if (document.querySelector('link[rel="manifest"]')) return;
  const link = document.createElement("link");
  link.rel = "manifest";
  link.href = "/manifest.webmanifest";
  document.head.append(link);
}

setTimeout(() => {
  addManifest();
  if (!("serviceWorker" in navigator)) return;
  if (import.meta.env.PROD) {
    navigator.serviceWorker.register("/sw.js", { updateViaCache: "none" }).catch((error) => {
      console.warn("Service worker não registrado:", error);
    });
  } else {
    // Sources change under one address, so a worker that a built client left on this port must go.
    void navigator.serviceWorker
      .getRegistrations()
      .then((all) => all.forEach((registration) => void registration.unregister()));
  }
}, HEAD_START);
