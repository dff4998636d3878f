/** Simulated captcha: ticking its box gives a token that can be used once. */
import { randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import { clientSettings, definePage } from "../../../core/pages.ts";
import { makeToken, readToken, spendToken } from "../../../core/access/proofs.ts";
import { path } from "../../../core/rules.ts";
import type { Store } from "../../../core/store.ts";

const HUMAN = "human";
const MINUTES = 5;
const SCRIPT_PATH = "/human-check.js";

path("POST", "/public/human-check", (_body, { store }) => ({ token: makeToken(store, HUMAN, randomUUID(), MINUTES) }), {
  public: true,
});

/** Whether the captcha was solved; each token counts once. */
export function isHuman(store: Store, token = ""): boolean {
  if (!readToken(store, HUMAN, token)) return false;
  spendToken(store, HUMAN, token);
  return true;
}

const script = readFileSync(new URL("humanCheck.js", import.meta.url), "utf8");
definePage(SCRIPT_PATH, () => ({ type: "text/javascript", body: script }));
Object.assign(clientSettings, { captchaSiteKey: "local", captchaScriptUrl: SCRIPT_PATH });
