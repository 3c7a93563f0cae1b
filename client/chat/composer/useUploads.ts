import { ref } from 'vue';
import { useI18n } from 'vue-i18n';
import { mentionFile } from '../../../server/shared/rules/chatMessage.ts';
import { api } from '../../shared/api/index.ts';
import { useToast } from '../../shared/toast.ts';
import { setFiles } from '../store/drafts.ts';
import { useChatStore } from '../store/index.ts';
import type { ChatSession } from '../store/records.ts';

/** Brings the user's files to the backend: pictures go along with the next message, other files are named in it. */
export function useUploads() {
  const { t } = useI18n();
  const { toast } = useToast();
  const chat = useChatStore();
  /** How many files are still on their way. */
  const uploading = ref(0);
  let done = Promise.resolve();

  /** One after another, so that they come in the order in which they were chosen. */
  function upload(session: ChatSession, files: File[]): void {
    uploading.value += files.length;
    for (const file of files) {
      done = done.then(async () => {
        await uploadFile(session, file);
        uploading.value--;
      });
    }
  }

  async function uploadFile(session: ChatSession, file: File): Promise<void> {
    try {
      const { success, path, isImage = false } = await api.uploadImage(file);
      if (!success || !path) return;
      setFiles(session, [...session.files, { path, name: file.name, isImage }]);
      if (!isImage) mention(session, mentionFile(path));
    } catch (error) {
      toast.error(t('chat.errors.uploadFailed', { msg: (error as Error).message }));
    }
  }

  function mention({ id }: ChatSession, file: string): void {
    const before = chat.getSessionInputText(id);
    chat.setSessionInputText(id, `${before}${before && ' '}${file}`);
  }

  return { uploading, upload, uploadsDone: () => done };
}
