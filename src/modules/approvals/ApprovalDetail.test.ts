// @vitest-environment happy-dom
import { mount } from "@vue/test-utils";
import { expect, it } from "vitest";
import type { ApprovalJson } from "#schema/approval/approval_pb.js";
import ApprovalDetail from "./ApprovalDetail.vue";

it("keeps the note that is being typed while the list comes anew, and empties it after the decision", async () => {
  const pending: ApprovalJson = { id: "1", status: "STATUS_PENDING", mayDecide: true };
  const detail = mount(ApprovalDetail, {
    props: { request: pending },
    global: {
      stubs: {
        AppButton: true,
        "f-text-area": {
          props: ["modelValue"],
          template: `<textarea :value="modelValue" @input="$emit('update:modelValue', $event.target.value)" />`,
        },
      },
    },
  });
  const note = () => detail.get("textarea").element.value;
  await detail.get("textarea").setValue("Só desta vez");
  await detail.setProps({ request: { ...pending } });
  expect(note()).toBe("Só desta vez");
  await detail.setProps({ request: { ...pending, id: "2" } });
  expect(note()).toBe("");
});
