/** Registers the site's service worker. The start page runs this after the application. */
if ("serviceWorker" in navigator) {
  if (import.meta.env.PROD) {
    navigator.serviceWorker.register("/sw.js", { updateViaCache: "none" }).catch((error) => {
      console.warn("Service worker não registrado:", error);
    });
  } else {
    // Sources change under one address, so a worker that a built client left on this port must go.
    const registrations = await navigator.serviceWorker.getRegistrations();
    for (const registration of registrations) await registration.unregister();
  }
}

export {};
