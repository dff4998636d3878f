// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { expect, it, vi } from "vitest";
import { MessageTemplateService } from "./MessageTemplateService";
import TemplateSelect from "./TemplateSelect.vue";

// The select gets one approved template that belongs to the account "matriz" alone, and the text
// of its input is followed as the props change.
it("says that a chosen text is not sent by this account, in place of naming the one in use", async () => {
  vi.spyOn(MessageTemplateService.prototype, "listFor").mockResolvedValue([
    { id: "aviso", name: "Aviso", whatsappOfficial: { status: "APPROVED", integrationIds: ["matriz"] } },
  ]);
  const props = { eventType: "e", channel: "CHANNEL_WHATSAPP_OFFICIAL", modelValue: "aviso", account: "matriz" };
  const select = mount(TemplateSelect, { props });
  const shown = () => select.find("input").element.value;
  // The list arrives asynchronously; before it does, the name is not known.
  await flushPromises();
  expect(shown()).toBe("Aviso");
  // The choice "aviso" is kept, but its integrationIds do not include "filial".
  await select.setProps({ account: "filial" });
  expect(shown()).toContain("escolha outro");
  await select.setProps({ modelValue: undefined });
  expect(shown()).toBe("O texto em uso");
});
