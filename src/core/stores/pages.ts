import { defineStore } from "pinia";
import { computed, markRaw, reactive, ref, shallowRef } from "vue";
import type { RouteLocationNormalized, Router } from "vue-router";
import { keepTabs, type KeptTab, keptTabs } from "@/core/pages/keptTabs";
import type { PageGuard } from "@/core/pages/page";
import { dropTab, HOME, NOT_FOUND, pageRoute, type PageTarget, refreshPinned } from "@/core/pages/tabs";
import { savePinnedTabs } from "@/core/preferences/pinnedTabs";
import { type PinnedTab, useAppStore } from "./app";

/** A page that is open in a tab. */
export interface OpenPage extends KeptTab {
  id: string;
  /** Where the page stands now: its route with query and parameters. */
  location: RouteLocationNormalized | null;
  guards: Set<PageGuard>;
}

/** The pages that stay open side by side. Each belongs to the organisation in which it was opened. */
export const usePagesStore = defineStore("pages", () => {
  const app = useAppStore();
  const pages = ref<OpenPage[]>([]);
  const activeId = ref("");
  const lastRoutes = new Map<string, string>();
  const router = shallowRef<Router>();
  let owner = "";
  let entered = Promise.resolve();
  /** The way from a page that is being closed to the next one. */
  let leaving: Promise<unknown> = Promise.resolve();

  const idOf = (route: string, org = app.currentOrg.id) => `${org}|${route}`;
  const find = (route: string, org?: string) => pages.value.find((page) => page.id === idOf(route, org));

  const pinned = computed<PinnedTab[]>(() => app.userPreferences.pinnedTabs ?? []);
  const isPinned = (route: string) => pinned.value.some((tab) => tab.route === route);

  /** Tabs of the current organisation, without home: the pinned ones first. */
  const tabs = computed<PinnedTab[]>(() => [
    ...pinned.value,
    ...pages.value.filter((page) => page.org === app.currentOrg.id && page.route !== HOME && !isPinned(page.route)),
  ]);
  const active = computed(() => pages.value.find((page) => page.id === activeId.value));
  /** Pages that have been drawn; the others are drawn when their tab is chosen. */
  const drawn = computed(() => pages.value.filter((page) => page.location));

  const keep = () =>
    keepTabs(
      owner,
      pages.value.filter((page) => page.route !== HOME && page.location?.name !== NOT_FOUND),
    );

  function add(page: KeptTab): OpenPage {
    const entry = reactive<OpenPage>({
      ...page,
      id: idOf(page.route, page.org),
      location: null,
      guards: markRaw(new Set()),
    });
    pages.value.push(entry);
    return entry;
  }

  /** Restores the tabs that this user had open in this browser; those of another user are closed. */
  function start(appRouter: Router) {
    router.value = appRouter;
    const user = app.infoLogin.userId;
    if (user === owner) return;
    reset();
    owner = user;
    const orgs = new Set([app.currentOrg.id, ...app.infoLogin.orgs.map(({ id }) => id)]);
    for (const tab of keptTabs(user)) if (orgs.has(tab.org)) add(tab);
  }

  function reset() {
    pages.value = [];
    activeId.value = "";
    lastRoutes.clear();
    owner = "";
  }

  /** Shows the page of a route that the router has reached. */
  function show(to: RouteLocationNormalized) {
    const route = pageRoute(to);
    const page =
      find(route) ??
      add({
        route,
        org: app.currentOrg.id,
        address: to.fullPath,
        title: to.meta.title ?? "",
        iconClass: to.meta.iconClass ?? "",
        iconImage: "",
        iconRenderMode: "",
      });
    page.location = markRaw({ ...to });
    page.address = to.fullPath;
    activeId.value = page.id;
    lastRoutes.set(page.org, to.fullPath);
    keep();
  }

  /** Goes to another page or, if that does not load, to home. */
  const leaveFor = (address: string) => router.value!.push(address).catch(() => router.value!.push(HOME));

  /** Opens a page, or brings the one that is open already to the front. */
  async function openPage(target: PageTarget): Promise<void> {
    // Who opens again what he has just closed would else have nothing before him.
    await leaving.catch(() => undefined);
    const { path } = router.value!.resolve(target.route);
    const entry = pinned.value.find((tab) => tab.route === path);
    if (entry) {
      const fresh = refreshPinned(entry, target);
      if (Object.entries(fresh).some(([name, value]) => entry[name as keyof PinnedTab] !== value)) {
        setPinned(pinned.value.map((tab) => (tab === entry ? fresh : tab)));
      }
    }
    const open = find(path);
    // A plain route restores the page as it was left; one with a query replaces its state. If the screen does not load, the user stays, and
    // newVersion.ts tells him why.
    await router.value!.push(open && target.route === path ? open.address : target.route).catch(() => undefined);
    const page = find(path);
    if (page) Object.assign(page, refreshPinned(page, target));
    keep();
  }

  function setPinned(list: PinnedTab[]) {
    app.setUserPreferences({ pinnedTabs: list });
    savePinnedTabs(list);
  }

  function togglePin(route: string) {
    const tab = tabs.value.find((entry) => entry.route === route);
    if (!tab) return;
    setPinned(
      isPinned(route)
        ? pinned.value.filter((entry) => entry.route !== route)
        : [...pinned.value, refreshPinned(tab, tab)],
    );
  }

  /** Moves a tab to the place of another one. */
  function drop(dragged: string, target: string) {
    const own = pages.value.filter((page) => page.org === app.currentOrg.id);
    const before = { pinned: pinned.value, open: own.map((page) => page.route) };
    const after = dropTab(before, dragged, target);
    if (after.pinned !== before.pinned) setPinned(after.pinned);
    if (after.open === before.open) return;
    const ordered = after.open.map((route) => own.find((page) => page.route === route)!);
    pages.value = [...pages.value.filter((page) => page.org !== app.currentOrg.id), ...ordered];
    keep();
  }

  const hasChanges = (page: OpenPage) => [...page.guards].some((guard) => guard.hasChanges());

  /** Closes a page after asking about unsaved changes; false if the user stays. */
  async function close(route: string, org?: string): Promise<boolean> {
    const page = find(route, org);
    if (!page) return true;
    for (const guard of page.guards) {
      if (!guard.hasChanges()) continue;
      // Show the page first: the user decides about a form that he can see.
      if (activeId.value !== page.id) await router.value!.push(page.address);
      if (!(await guard.confirmLeave())) return false;
    }
    const place = tabs.value.findIndex((tab) => tab.route === route);
    const next = tabs.value[place + 1] ?? tabs.value[place - 1];
    if (activeId.value === page.id) {
      leaving = leaveFor((next && next.route !== route && (find(next.route)?.address ?? next.route)) || HOME);
      await leaving;
    }
    // Do not reopen the closed page when its company is entered again.
    if (lastRoutes.get(page.org) === page.address) lastRoutes.delete(page.org);
    pages.value = pages.value.filter((entry) => entry.id !== page.id);
    keep();
    return true;
  }

  /** Closes all pages of the current organisation but the pinned ones and the one to keep. */
  async function closeOthers(keep = HOME): Promise<void> {
    const routes = tabs.value.map((tab) => tab.route).filter((route) => route !== keep && !isPinned(route));
    for (const route of routes) if (!(await close(route))) return;
  }

  const unsavedPages = () => drawn.value.filter(hasChanges);

  /** Shows the pages of the organisation that has become current; those of the others are kept hidden. */
  function enterOrg(org: string): Promise<void> {
    if (active.value && active.value.org !== org) {
      activeId.value = "";
      // Navigate explicitly: to the router, the same address in another company is no change.
      entered = leaveFor(lastRoutes.get(org) ?? HOME).then(() => {
        if (!active.value) show(router.value!.currentRoute.value);
      });
    }
    return entered;
  }

  return {
    pages,
    tabs,
    active,
    activeId,
    drawn,
    unsavedPages,
    start,
    reset,
    show,
    openPage,
    isPinned,
    togglePin,
    drop,
    close,
    closeOthers,
    enterOrg,
  };
});
