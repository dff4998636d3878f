import { nextTick, reactive } from "vue";
import { expect, it } from "vitest";
import { useFirstEntry } from "./firstEntry";

it("a row comes into the list with the first letter, and not before", async () => {
  const service = reactive({ record: { contacts: [] as { id?: string; phone?: string; byWhatsApp?: boolean }[] } });
  const contact = useFirstEntry(
    () => service.record.contacts,
    () => service.record,
    () => ({ phone: "", byWhatsApp: false }),
  );
  contact.value.byWhatsApp = true;
  expect(service.record.contacts).toEqual([]);
  contact.value.phone = "3";
  contact.value.phone += "1";
  expect(service.record.contacts).toEqual([{ id: expect.any(String), phone: "31", byWhatsApp: true }]);

  service.record = { contacts: [] };
  await nextTick();
  expect(contact.value).toEqual({ phone: "", byWhatsApp: false });
});
