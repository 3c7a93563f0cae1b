import type { Ref } from 'vue';
import type { UploadedFile } from '../../shared/api/chat.ts';
import { api, Unreachable } from '../../shared/api/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useToast } from '../../shared/toast.ts';
import { setFiles } from './drafts.ts';
import type { ChatSession } from './records.ts';

/** A lost connection is noticed within this time. */
const NOTICE_MS = 500;

/** Brings the user's files to the backend; they go along with the next message. */
export function useUploads(isConnected: Ref<boolean>) {
  const { toast } = useToast();
  const underWay = new Map<ChatSession, Promise<boolean>>();

  function upload(session: ChatSession, files: File[]): void {
    session.uploads = [...session.uploads, ...files];
    void finishUploads(session);
  }

  /** Answers whether all files of the conversation have arrived; those that wait for the backend are tried again. */
  function finishUploads(session: ChatSession): Promise<boolean> {
    const all = underWay.get(session) ?? bringAll(session).finally(() => underWay.delete(session));
    underWay.set(session, all);
    return all;
  }

  /** One after another, so that they come in the order in which they were chosen. */
  async function bringAll(session: ChatSession): Promise<boolean> {
    let isWhole = true;
    for (let [file] = session.uploads; file; [file] = session.uploads) {
      try {
        await bring(session, file);
      } catch (error) {
        if (error instanceof Unreachable && !isConnected.value) return false;
        toast.error(t('chat.errors.uploadFailed', { msg: (error as Error).message }));
        isWhole = false;
      }
      dropUpload(session, file);
    }
    return isWhole;
  }

  async function bring(session: ChatSession, file: File): Promise<void> {
    const { path, isImage = false } = await send(file);
    // The user may have thought better of it.
    if (!path || !session.uploads.includes(file)) return;
    setFiles(session, [...session.files, { path, name: file.name, isImage }]);
  }

  /** Once more if the connection is still there after all. */
  async function send(file: File): Promise<UploadedFile> {
    try {
      return await api.uploadImage(file);
    } catch (error) {
      if (!(error instanceof Unreachable)) throw error;
      await new Promise(resolve => setTimeout(resolve, NOTICE_MS));
      if (!isConnected.value) throw error;
      return api.uploadImage(file);
    }
  }

  function dropUpload(session: ChatSession, file: File): void {
    session.uploads = session.uploads.filter(other => other !== file);
  }

  return { upload, finishUploads, dropUpload };
}
