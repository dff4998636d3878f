import { ref, shallowRef } from "vue";
import type { MessageTemplateJson } from "#schema/message_template/message_template_pb.js";
import type { MessageTemplateService } from "@/modules/messages/shared/MessageTemplateService";
import type { MessagePreviewData } from "@/modules/messages/shared/preview";
import { contentToSend, templatePreviewKind } from "@/modules/messages/shared/templateTexts";

/** The template as a customer would get it. Only the answer to the latest text is shown. */
export function useTemplatePreview(
  service: Pick<MessageTemplateService, "preview">,
  template: () => MessageTemplateJson,
) {
  const preview = shallowRef<MessagePreviewData>({});
  const error = ref("");
  const isLoading = ref(false);
  let lastRefresh = 0;

  async function refresh(): Promise<void> {
    const current = ++lastRefresh;
    const { eventType = "", channel = "", subject = "", content = "" } = template();
    error.value = "";
    isLoading.value = Boolean(eventType && content);
    if (!isLoading.value) {
      preview.value = {};
      return;
    }
    try {
      const {
        subject: renderedSubject = "",
        html = "",
        text = "",
      } = await service.preview({ eventType, channel, subject, content: contentToSend(template()) });
      if (current !== lastRefresh) return;
      preview.value = {
        channel: templatePreviewKind(channel),
        renderedSubject,
        renderedHtml: html,
        renderedText: text,
      };
    } catch (failure) {
      if (current !== lastRefresh) return;
      preview.value = {};
      error.value = (failure as Error | undefined)?.message || "Não foi possível montar a pré-visualização.";
    }
    isLoading.value = false;
  }

  return { preview, error, isLoading, refresh };
}
