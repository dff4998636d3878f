/** What was typed into the sign-up outlasts a reload and the way back, as long as the browser's tab is open. Passwords do not. */
import type { SignupOrganizationJson } from "#schema/user/auth_pb.js";
import type { SignupForm } from "./signup";

const KEY = "signup";

interface Draft {
  form: Partial<SignupForm>;
  organization: SignupOrganizationJson;
}

export function readDraft(): Partial<Draft> {
  try {
    return JSON.parse(sessionStorage.getItem(KEY) ?? "{}") as Partial<Draft>;
  } catch {
    return {};
  }
}

export function keepDraft({ form: { password: _, ...form }, organization }: Draft): void {
  try {
    sessionStorage.setItem(KEY, JSON.stringify({ form, organization }));
  } catch {
    // Without storage the draft is lost on a reload.
  }
}

export function dropDraft(): void {
  try {
    sessionStorage.removeItem(KEY);
  } catch {
    // No storage, so there is no draft.
  }
}
