/**
 * Fetches what every first screen needs while the server is still busy with the sign-in, instead of one after the
 * other once it has answered.
 */
export function fetchFirstScreen(): void {
  const parts = [
    import("@/app/modules"),
    import("@/app/moduleEntries"),
    import("@/core/session/open"),
    import("@/app/layout/MainLayout.vue"),
    import("@/app/layout/TopBar.vue"),
    import("@/app/home/Home.vue"),
    // Load the grid later: it is the largest file, and the first rows, which are drawn without it, would wait for it.
    new Promise((resolve) => setTimeout(resolve, 1500)).then(() => import("@/core/kit/grid/engine")),
  ];
  // Ignore failures: a part that is missing is loaded again, and reported, when it is needed.
  for (const part of parts) part.catch(() => undefined);
}
