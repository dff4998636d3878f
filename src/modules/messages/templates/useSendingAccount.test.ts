/*
 * Checks that the sending account ignores an answer that has become outdated and goes back to the
 * old choice when saving fails. The service is made of stub functions, and the notices shown to
 * the user are caught by a mocked dialogs module, cleared before each test.
 */
import { beforeEach, expect, it, vi } from "vitest";
import type { MessageTemplateJson } from "#schema/message_template/message_template_pb.js";
import { useSendingAccount } from "./useSendingAccount";

/**
 * Vitest moves vi.mock above the imports, so the object that its factory returns has to be created
 * in vi.hoisted.
 */
const notices = vi.hoisted(() => ({ $showMessage: vi.fn() }));
vi.mock("@/core/dialogs", () => notices);
beforeEach(() => notices.$showMessage.mockClear());

it("drops the account of a channel that is no longer chosen", async () => {
  const answer = Promise.withResolvers<string>();
  const template: MessageTemplateJson = { eventType: "a", channel: "CHANNEL_SMS" };
  const contaDeEnvio = async (_event: string, channel: string) => (channel === "CHANNEL_SMS" ? answer.promise : "mail");
  const { account, load } = useSendingAccount({ contaDeEnvio, setIntegration: vi.fn() }, () => template);
  // This load is left waiting while the channel changes and a second load finishes with "mail".
  // The late "sms" must then not replace it.
  const loading = load();
  template.channel = "CHANNEL_EMAIL";
  await load();
  answer.resolve("sms");
  await loading;
  expect(account.value).toBe("mail");
});

it("saves a new choice once, and keeps the old one when that fails", async () => {
  // The first save succeeds and the second fails, so "b" stays while the later empty choice is
  // taken back to "b".
  const setIntegration = vi.fn().mockResolvedValueOnce({}).mockRejectedValueOnce(new Error("Sem conexão"));
  const { account, change, load } = useSendingAccount({ contaDeEnvio: async () => "a", setIntegration }, () => ({
    eventType: "x",
    channel: "y",
  }));
  await load();
  await change("a");
  expect(setIntegration).not.toHaveBeenCalled();
  await change("b");
  expect(setIntegration).toHaveBeenCalledWith({ eventType: "x", channel: "y", integrationId: "b" });
  await change("");
  expect(account.value).toBe("b");
  expect(notices.$showMessage.mock.calls.map(([{ message }]) => message)).toEqual([
    "Conta de envio atualizada.",
    "Sem conexão",
  ]);
});
