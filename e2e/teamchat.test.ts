/*
 * Runs two signed-in people side by side in the internal chat and lets each page prove what the
 * other did. The first part loses the answer to a sent message and checks that the retry does not
 * show up twice; the second checks that a draft stays with its conversation. Both pages must have
 * the conversation open before the first message goes out.
 */
import assert from "node:assert/strict";
import { describe, it } from "vitest";
import type { Page } from "playwright-core";
import { desktop, useSystem } from "./system.ts";

const system = useSystem();
const field = (page: Page) => page.getByPlaceholder(/Escreva uma mensagem/);

describe("the internal chat", () => {
  it("brings each message once, and keeps a half-written answer for its own conversation", async () => {
    const [helena, bruno] = await Promise.all([
      system.signIn({ ...desktop, path: "/chat-interno" }),
      system.signIn({ ...desktop, path: "/chat-interno", user: "bruno@serraazul.example" }),
    ]);
    await helena.getByRole("button", { name: /^Bruno Cardoso/ }).click();
    await bruno.getByRole("button", { name: /^Helena Martins/ }).click();
    await field(bruno).waitFor();

    // The answer is lost on its way: the next try is the same message.
    let isLost = false;
    // route.fetch() lets the server take the message, and the abort then hides that from the page.
    // The flag is set before the first await, so the retry passes untouched.
    await helena.route("**/team-chat/conversations/*/messages", async (route) => {
      if (isLost) return route.fallback();
      isLost = true;
      await route.fetch();
      await route.abort("connectionreset");
    });
    await field(helena).fill("Chegou o queijo?");
    await helena.keyboard.press("Enter");
    await bruno.locator(".row.other", { hasText: "Chegou o queijo?" }).waitFor();
    // It tries again by itself.
    await helena.locator(".row.own .bubble.waiting").waitFor({ state: "detached" });
    await field(bruno).fill("Chegou agora");
    await bruno.keyboard.press("Enter");
    await helena.locator(".row.other", { hasText: "Chegou agora" }).waitFor();
    // Counted only after an answer has gone back the other way, which gives a duplicate time to
    // appear.
    assert.equal(await bruno.locator(".row.other", { hasText: "Chegou o queijo?" }).count(), 1);

    await field(helena).fill("Então avise o");
    await helena.getByRole("button", { name: /^Camila Nogueira/ }).click();
    await helena.getByRole("region", { name: "Camila Nogueira" }).waitFor();
    // The region with the new name is awaited first; otherwise this could still read the field of
    // the conversation being left.
    assert.equal(await field(helena).inputValue(), "");
    await helena.getByRole("button", { name: /^Bruno Cardoso/ }).click();
    await helena.getByRole("region", { name: "Bruno Cardoso" }).waitFor();
    assert.equal(await field(helena).inputValue(), "Então avise o");
  });
});
