/*
 * Checks the members of incoming requests and tells, field by field, what is wrong with them. An
 * exported validator builds a record that holds a message or false for each field, and report()
 * turns it into the result; the small predicates at the end decide single values. Faulty fields
 * are reported together instead of stopping at the first, and the input is neither changed nor
 * converted. Only validateAdapterConfig copes with null in place of an object.
 */
import { MAX_TITLE_LENGTH } from './shared/rules/limits.ts';
import { MAX_MESSAGE_LENGTH } from './shared/rules/messages/chatMessage.ts';

type Data = Record<string, unknown>;

export interface FieldError {
  field: string;
  message: string;
}

export interface RequestResult {
  valid: boolean;
  /** At most one for each field, in the order of the checks. */
  errors: FieldError[];
}

/**
 * Compared with exact case: "OpenClaw" is refused. The error message spells these names out, so it
 * has to change along with the list.
 */
const ADAPTER_TYPES = ['openclaw', 'hermes', 'deerflow', 'crewai'];
const JOB_STATUSES = ['idle', 'in-progress', 'done', 'todo', 'error'];
/** The files of a job lie in a folder of its name. */
const UNSAFE_ID = /^\.$|\.\.|[/\\\0]/;

export function validateJobCreate(data: Data): RequestResult {
  // The id is optional and tested as text: "a.b" passes, while ".", "a..b" and "a/b" are refused.
  return report({
    title: data.title ? titleFault('Job', data.title) : 'Job标题是必填项',
    description: !isTextOrEmpty(data.description) && '描述必须是字符串',
    plandeck_id: !isTextOrEmpty(data.plandeck_id) && 'Plandeck ID必须是非空字符串或undefined',
    agent: !isTextOrEmpty(data.agent) && 'Agent必须是字符串',
    id: Boolean(data.id) && UNSAFE_ID.test(String(data.id)) && 'Job ID不能包含路径',
  });
}

/** Checks only the members that are present, which are the ones that change. */
export function validateJobUpdate({ title, status, description }: Data): RequestResult {
  // Absent means undefined here, so null is a fault: a null description passes on creation but not
  // on an update. An empty title is present too, and fails.
  return report({
    title: title !== undefined && titleFault('Job', title),
    status: status !== undefined && !JOB_STATUSES.includes(status as string) && '无效的状态值',
    description: description !== undefined && typeof description !== 'string' && '描述必须是字符串',
  });
}

export function validateTaskCreate({ jobId, title, agent, stepIndex }: Data): RequestResult {
  // Comparing with undefined lets step 0 through; "1" is refused, as Number.isInteger doesn't
  // convert.
  return report({
    jobId: !jobId && 'Job ID是必填项',
    title: title ? titleFault('Task', title) : 'Task标题是必填项',
    agent: !agent && 'Agent是必填项',
    stepIndex: stepIndex !== undefined && !Number.isInteger(stepIndex) && '步骤索引必须是整数',
  });
}

export function validateMessageSend({ agentId, content }: Data): RequestResult {
  // JSON.stringify(undefined) gives no string, hence the null.
  const text = typeof content === 'string' ? content : JSON.stringify(content ?? null);
  return report({
    agentId: !agentId && 'Agent ID是必填项',
    content:
      (content ?? null) === null
        ? '消息内容是必填项'
        : text.length > MAX_MESSAGE_LENGTH && '消息内容最多10000个字符',
  });
}

export function validateWorkflowStart({ jobId }: Data): RequestResult {
  return report({ jobId: !jobId && 'Job ID是必填项' });
}

export function validateAdapterConfig(entry: unknown): RequestResult {
  // A missing entry is treated as an empty one and gets the faults for name, type and url;
  // destructuring null would throw.
  const { name, type, url, token } = (entry ?? {}) as Data;
  // The built-in runtime needs no address.
  const needsUrl = type !== 'crewai';
  // An address given for crewai is still checked for its form, though it may be left out.
  return report({
    name: name ? !isText(name, 50) && '适配器名称必须是1-50个字符' : '适配器名称是必填项',
    type: type
      ? !ADAPTER_TYPES.includes(type as string) && '适配器类型必须是openclaw、hermes、deerflow或crewai'
      : '适配器类型是必填项',
    url: url ? !isAddress(url) && '适配器URL格式无效' : needsUrl && '适配器URL是必填项',
    token: token !== undefined && typeof token !== 'string' && 'Token必须是字符串',
  });
}

/** Takes what is wrong with each field, or false. */
function report(faults: Record<string, string | false>): RequestResult {
  // Drops the fields that hold false and keeps the order of the rest.
  const errors = Object.entries(faults).flatMap(([field, message]) => (message ? [{ field, message }] : []));
  return { valid: errors.length === 0, errors };
}

function titleFault(record: 'Job' | 'Task', title: unknown): string | false {
  return !isText(title, MAX_TITLE_LENGTH) && `${record}标题必须是1-${MAX_TITLE_LENGTH}个字符`;
}

function isText(value: unknown, maxLength: number): boolean {
  // Length counts UTF-16 units, so an emoji may take two or more.
  return typeof value === 'string' && value !== '' && value.length <= maxLength;
}

function isTextOrEmpty(value: unknown): boolean {
  return !value || typeof value === 'string';
}

function isAddress(value: unknown): boolean {
  return typeof value === 'string' && (URL.canParse(value) || /^(ws|http)s?:\/\//.test(value));
}
