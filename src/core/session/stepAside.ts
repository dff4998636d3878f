import type { Router } from "vue-router";
import { useAppStore } from "@/core/stores/app";
import { usePagesStore } from "@/core/stores/pages";
import { markCashTerminal } from "./device";
import { forgetOrgs } from "./orgs";

/** Lets another user take over the till. The own session is kept, and continued with its code. */
export function stepAside(): void {
  usePagesStore().reset();
  forgetOrgs();
  useAppStore().logout();
  markCashTerminal();
}

/** Opens the sign-in page for a user without a session here. */
export async function letOthersSignIn(router: Router): Promise<void> {
  const back = router.currentRoute.value.fullPath;
  stepAside();
  await router.push({ name: "Login", query: { redirect: back } });
}
