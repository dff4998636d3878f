/*
 * Serves the links in sent messages: it looks up the target, notes the click for the target's
 * company and redirects, or shows an explanation if the link is unknown.
 */
import { Context } from "../../core/context.ts";
import { definePage, demoPage } from "../../core/pages.ts";
import { CLICK_PATH, targetOf } from "./shared/clicks.ts";
import { noteClick } from "./shared/sending.ts";

definePage(CLICK_PATH, (store, { url = "" }) => {
  // The base address only lets a relative `url` be parsed.
  const target = targetOf(store, new URL(url, "http://localhost").searchParams.get("l") ?? "");
  if (!target)
    return demoPage({
      title: "Link inválido",
      intro: "Este link está incompleto ou foi alterado. Abra-o de novo na mensagem que você recebeu.",
      body: "",
    });
  noteClick(new Context(store, { orgId: target.orgId }), target.messageId, target.url);
  return { type: "text/html", body: "", location: target.url };
});
