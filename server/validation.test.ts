/*
 * Runs the request validators against a single table, where a row holds a validator, its input and
 * the faults it should find, as messages by field. The test turns those faults into the list of
 * errors that the validator has to return, so a row with {} expects a valid result. The order of
 * the fields in a row counts, because the errors are compared as a list and come in the order of
 * the checks.
 */
import { expect, test } from 'vitest';
import {
  validateAdapterConfig,
  validateJobCreate,
  validateJobUpdate,
  validateMessageSend,
  validateTaskCreate,
  validateWorkflowStart,
} from './validation.ts';

/**
 * Gives texts right at a limit: as a title, long(200) passes and long(201) doesn't. In a message,
 * {"t":""} takes 8 characters, so 9992 more make exactly 10000.
 */
const long = (length: number) => 'x'.repeat(length);

test.each([
  [validateJobCreate, { title: long(200), description: null, plandeck_id: null, agent: '' }, {}],
  [
    validateJobCreate,
    { title: long(201), description: 3, plandeck_id: 4, agent: {} },
    {
      title: 'Job标题必须是1-200个字符',
      description: '描述必须是字符串',
      plandeck_id: 'Plandeck ID必须是非空字符串或undefined',
      agent: 'Agent必须是字符串',
    },
  ],
  [validateJobCreate, {}, { title: 'Job标题是必填项' }],
  [validateJobUpdate, {}, {}],
  [
    validateJobUpdate,
    { title: '', status: 'running', description: null },
    { title: 'Job标题必须是1-200个字符', status: '无效的状态值', description: '描述必须是字符串' },
  ],
  [validateTaskCreate, { jobId: 'j', title: 't', agent: 'a', stepIndex: 0 }, {}],
  [
    validateTaskCreate,
    { title: long(201), stepIndex: '1' },
    {
      jobId: 'Job ID是必填项',
      title: 'Task标题必须是1-200个字符',
      agent: 'Agent是必填项',
      stepIndex: '步骤索引必须是整数',
    },
  ],
  [validateMessageSend, { agentId: 'a', content: '' }, {}],
  // Measured as JSON, which adds {"t":""} around the text.
  [validateMessageSend, { agentId: 'a', content: { t: long(9992) } }, {}],
  [validateMessageSend, { agentId: 'a', content: { t: long(9993) } }, { content: '消息内容最多10000个字符' }],
  [validateMessageSend, { content: null }, { agentId: 'Agent ID是必填项', content: '消息内容是必填项' }],
  [validateWorkflowStart, { jobId: '' }, { jobId: 'Job ID是必填项' }],
  [validateAdapterConfig, { name: 'CrewAI', type: 'crewai' }, {}],
  [validateAdapterConfig, { name: 'far', type: 'hermes', url: 'ws://host:port', token: '' }, {}],
  [validateAdapterConfig, { name: 'far', type: 'hermes', url: 'host:8080' }, {}],
  [validateAdapterConfig, { name: 'far', type: 'hermes' }, { url: '适配器URL是必填项' }],
  [
    validateAdapterConfig,
    { name: long(51), type: 'OpenClaw', url: 'host', token: 1 },
    {
      name: '适配器名称必须是1-50个字符',
      type: '适配器类型必须是openclaw、hermes、deerflow或crewai',
      url: '适配器URL格式无效',
      token: 'Token必须是字符串',
    },
  ],
  [
    validateAdapterConfig,
    null,
    { name: '适配器名称是必填项', type: '适配器类型是必填项', url: '适配器URL是必填项' },
  ],
] as [(data: any) => unknown, object | null, Record<string, string>][])(
  'request %$ of the table',
  (validate, data, faults) => {
    const errors = Object.entries(faults).map(([field, message]) => ({ field, message }));
    // The whole list is compared, so an error that the row doesn't name fails it too.
    expect(validate(data)).toEqual({ valid: errors.length === 0, errors });
  },
);
