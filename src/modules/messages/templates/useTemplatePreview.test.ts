/*
 * Checks that the preview follows the latest refresh only, and that a failure without a message of
 * its own gets a general text. The test holds the service's answers back and settles them out of
 * order.
 */
import { expect, it } from "vitest";
import type { MessageTemplateJson, PreviewResponseJson } from "#schema/message_template/message_template_pb.js";
import { useTemplatePreview } from "./useTemplatePreview";

/**
 * A timer runs after the promise callbacks already waiting, so settled answers have reached the
 * refs by then.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve));

it("shows the last text only, whichever answer comes last", async () => {
  const answers: PromiseWithResolvers<PreviewResponseJson>[] = [];
  // push returns the new length, so one less is the index of the answer just added: answers[n]
  // belongs to request n.
  const service = { preview: () => answers[answers.push(Promise.withResolvers()) - 1].promise };
  const template: MessageTemplateJson = { eventType: "a", channel: "CHANNEL_EMAIL", content: "1" };
  const { preview, error, isLoading, refresh } = useTemplatePreview(service, () => template);
  void refresh();
  void refresh();
  answers[1].resolve({ html: "<p>2</p>" });
  await settle();
  expect([preview.value, isLoading.value]).toEqual([
    { channel: "email", renderedSubject: "", renderedHtml: "<p>2</p>", renderedText: "" },
    false,
  ]);
  // The failure of a replaced request must neither empty the preview nor show an error.
  answers[0].reject(new Error("late"));
  await settle();
  expect([preview.value.renderedHtml, error.value]).toEqual(["<p>2</p>", ""]);

  void refresh();
  // Without content no request is sent, so the third answer is the last one, and it arrives when
  // it is already outdated.
  template.content = "";
  void refresh();
  answers[2].resolve({ html: "<p>3</p>" });
  await settle();
  expect([preview.value, isLoading.value]).toEqual([{}, false]);
});

it("tells why there is no preview", async () => {
  const service = { preview: () => Promise.reject({}) };
  const { preview, error, refresh } = useTemplatePreview(service, () => ({ eventType: "a", content: "b" }));
  await refresh();
  expect([preview.value, error.value]).toEqual([{}, "Não foi possível montar a pré-visualização."]);
});
