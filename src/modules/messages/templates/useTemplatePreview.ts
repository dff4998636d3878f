/*
 * Renders a template through the service and offers the result together with its loading and error
 * state. A refresh reads the template anew, and the shared loader passes what render returns on to
 * preview. Nothing here watches the template, so the caller has to refresh after a change.
 */
import { shallowRef, toRef } from "vue";
import type { MessageTemplateJson } from "#schema/message_template/message_template_pb.js";
import { useLoad } from "@/core/dialogs/useLoad";
import type { MessageTemplateService } from "@/modules/messages/shared/MessageTemplateService";
import type { MessagePreviewData } from "@/modules/messages/shared/preview";
import { templatePreviewKind, wholeContent } from "@/modules/messages/shared/templateTexts";

/** The template as a customer would get it. Only the answer to the latest text is shown. */
export function useTemplatePreview(
  service: Pick<MessageTemplateService, "preview">,
  template: () => MessageTemplateJson,
) {
  // The ref is shallow: the preview has to be replaced as a whole, since a change to one of its
  // fields would not update the view.
  const preview = shallowRef<MessagePreviewData>({});
  const load = useLoad();

  async function render(): Promise<MessagePreviewData> {
    const { eventType = "", channel = "", subject = "", content = "" } = template();
    // An empty result takes away the older preview without asking the server.
    if (!eventType || !content) return {};
    const answer = await service.preview({ eventType, channel, subject, content: wholeContent(template()) });
    return {
      channel: templatePreviewKind(channel),
      renderedSubject: answer.subject ?? "",
      renderedHtml: answer.html ?? "",
      renderedText: answer.text ?? "",
    };
  }

  const refresh = () =>
    load.run(render, (rendered) => (preview.value = rendered), {
      failed: "Não foi possível montar a pré-visualização.",
      lost: () => (preview.value = {}),
    });

  // toRef keeps both values tied to the loader; reading them here would freeze their first state.
  return { preview, error: toRef(load, "failure"), isLoading: toRef(load, "isBusy"), refresh };
}
