import type { Ref } from 'vue';
import type { Attachment } from '../../../server/shared/records/chat.ts';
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
  /** Files that are being brought, or have come to an end. */
  const arrivals = new WeakMap<File, Promise<Attachment | null>>();
  const latest = new WeakMap<ChatSession, Promise<unknown>>();

  function upload(session: ChatSession, files: File[]): void {
    session.uploads = [...session.uploads, ...files];
    void finishUploads(session);
  }

  /**
   * Answers with these files when they have arrived, without those that the user has taken out; null when one couldn't be
   * brought. Those that wait for the backend are tried again.
   */
  async function finishUploads(session: ChatSession, files = session.uploads): Promise<Attachment[] | null> {
    const arriving = files.map(file => arrivals.get(file) ?? bringNext(session, file));
    const outcomes = await Promise.allSettled(arriving);
    if (outcomes.some(({ status }) => status === 'rejected')) return null;
    return outcomes.flatMap(outcome => (outcome.status === 'fulfilled' && outcome.value) || []);
  }

  /** One after another, so that they come in the order in which they were chosen. */
  function bringNext(session: ChatSession, file: File): Promise<Attachment | null> {
    const arrival = Promise.resolve(latest.get(session))
      .catch(() => {})
      .then(() => bring(session, file));
    arrivals.set(file, arrival);
    latest.set(session, arrival);
    return arrival;
  }

  async function bring(session: ChatSession, file: File): Promise<Attachment | null> {
    // The user may have thought better of it.
    const isWanted = () => session.uploads.includes(file);
    try {
      const { path, isImage = false } = isWanted() ? await send(file) : {};
      if (!path || !isWanted()) return null;
      const arrived = { path, name: file.name, isImage };
      setFiles(session, [...session.files, arrived]);
      return arrived;
    } catch (error) {
      if (!isWanted()) return null;
      if (error instanceof Unreachable && !isConnected.value) arrivals.delete(file);
      else toast.error(t('chat.errors.uploadFailed', { msg: (error as Error).message }));
      throw error;
    } finally {
      if (arrivals.has(file)) dropUpload(session, file);
    }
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
