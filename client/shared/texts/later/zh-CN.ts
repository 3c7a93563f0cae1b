import packageRefusals from '../packages/zh-CN.ts';
import twinRefusals from '../twins/zh-CN.ts';

export default {
  failure: { code: { ...packageRefusals, ...twinRefusals } },
};
