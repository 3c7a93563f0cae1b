import { getJob } from '../../models/job.ts';
import { readRecord } from '../../models/jsonColumns.ts';
import { detailsOf } from '../../models/messageParts.ts';
import { memberName } from '../../runtime/crew/index.ts';
import type { ChatNote, MessageRow } from '../../shared/records/chat.ts';
import { CHAT_NOTE } from '../../shared/rules/messages/chatMessage.ts';
import { readableReply } from '../../shared/rules/messages/workflowReply.ts';
import { withoutMiddle } from '../../shared/rules/text/withoutMiddle.ts';

/** The manager decides by the end of the discussion, so that news must be brief. */
const NEWS_CHARS = 300;
const RESULT_CHARS = 1000;

interface JobNotice {
  message?: string;
  result?: string;
}

/**
 * What stands in a crew's chat beside the discussion, and people answer to: how its jobs have begun and ended, what they ask,
 * and why somebody had no answer. Null for what says nothing new beside the other rows.
 */
export function tellNews(row: MessageRow, rows: MessageRow[]): string | null {
  const { type, job_id: jobId, content } = row;
  const ofJob = rows.filter(({ job_id: id }) => jobId && id === jobId);
  const lastNotice = ofJob.findLast(isNotice);
  switch (type) {
    case CHAT_NOTE: {
      const note = readRecord<ChatNote>(content);
      if (note?.type !== 'job-started') return null;
      return `用户已把方案制作成工作「${note.title ?? ''}」（ID ${note.jobId}，${note.stepCount} 步）。`;
    }
    case 'crew_job_created':
    case 'crew_step_failed':
    case 'crew_error':
      return withoutMiddle(content ?? '', NEWS_CHARS);
    case 'workflow_start':
    case 'workflow_retry':
    case 'workflow_step':
      return row === lastNotice ? withoutMiddle(noticeOf(row).message ?? '', NEWS_CHARS) : null;
    case 'workflow_error': {
      const message = withoutMiddle(noticeOf(row).message ?? '', NEWS_CHARS);
      if (row !== lastNotice || !getJob(jobId ?? '')) return message;
      return `${message}（要接着做，请用户在它的步骤上点「重试」。重新创建或运行工作 ${jobId} 会从头再做一遍。）`;
    }
    case 'workflow_complete': {
      const { message, result = '' } = noticeOf(row);
      const isNewest = row === rows.findLast(other => other.type === type);
      const length = isNewest ? RESULT_CHARS : NEWS_CHARS;
      const end = result.length > length ? '（全文可用 get_job_steps 查看）' : '';
      return `${message}${result && `\n结果：${withoutMiddle(result, length)}${end}`}`;
    }
    case 'chat': {
      if (!jobId) return tellReply(row);
      // Otherwise the result is told already, or somebody has gone on from there.
      const isNews = lastNotice?.type !== 'workflow_complete' && row === ofJob.findLast(isReply);
      return isNews ? tellReply(row) : null;
    }
    default:
      return null;
  }
}

/** What a member has said in a job, which may be a question, or when the program ended. */
function tellReply(row: MessageRow): string | null {
  const { from_agent: from, job_id: jobId, content } = row;
  const said = withoutMiddle(readableReply(content ?? ''), NEWS_CHARS);
  const { jobTitle = '', end } = detailsOf(row);
  const name = memberName(from ?? '');
  if (jobId) return said && `${name}在工作「${jobTitle}」中说：${said}`;
  return end === 'cut-off' ? `${name}还没有说完，系统就关闭了：${said}` : null;
}

const isNotice = ({ type }: MessageRow) => type.startsWith('workflow_');
const isReply = ({ type }: MessageRow) => type === 'chat';
const noticeOf = ({ content }: MessageRow): JobNotice => readRecord<JobNotice>(content) ?? {};
