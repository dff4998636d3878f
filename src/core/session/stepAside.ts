import type { Router } from "vue-router";
import { useAppStore } from "@/core/stores/app";
import { usePagesStore } from "@/core/stores/pages";
import { markCashTerminal } from "./device";
import { forgetOrgs } from "./orgs";

/** Leaves the till to somebody else. The own session goes on, and its code brings it back. */
export function stepAside(): void {
  usePagesStore().reset();
  forgetOrgs();
  useAppStore().logout();
  markCashTerminal();
}

/** The sign-in page, for somebody who has no session here. */
export async function letOthersSignIn(router: Router): Promise<void> {
  const back = router.currentRoute.value.fullPath;
  stepAside();
  await router.push({ name: "Login", query: { redirect: back } });
}
