import type english from './en-US.ts';

const changed = '其他成员已修改过它。';
const taken = '其他成员正在处理它。';
const broken = '公司服务器无法接受这种内容。';

const texts: typeof english = {
  BASE_VERSION_CONFLICT: changed,
  BASE_VERSION_REQUIRED: changed,
  ROW_NOT_FOUND: '该行已被删除。',
  TEAM_ROW_MISSING: '该行已被删除。',
  ENTITY_ALREADY_EXISTS: '它已经存在。',
  WAITING_FOR_CONFLICT_RESOLUTION: '它排在一项被拒绝的修改之后，正在等待。',
  EXECUTION_ALREADY_CLAIMED: taken,
  EXECUTION_NOT_CLAIMABLE: '它已被其他成员认领，或已经结束。',
  EXECUTION_CLAIM_LOST: '其他成员抢先认领，或执行时间过长。',
  EXECUTION_LEASE_EXPIRED: '执行时间过长。',
  EXECUTION_REQUEST_NOT_FOUND: '该执行请求已不存在。',
  EXECUTION_NOT_CANCELLABLE: '只有正在执行它的设备可以取消。',
  EXECUTION_REVIEW_REQUIRED: '这一行此前的执行没有完成，请先重新执行它。',
  EXECUTION_INTERRUPTED: '工作台已关闭，下次启动后继续执行。',
  EXECUTION_LEFT: '其他成员的设备已认领但没有完成。',
  EXECUTION_REPEATED: '它曾被认领但没有完成，之后已重新执行。',
  EXECUTION_FAILED: '执行失败。',
  LOCAL_CAPABILITY_MISSING: '本机还没有连接这项能力，请先绑定。',
  LOCAL_ITEM_MISSING: '选择的目标已不存在。',
  CAPABILITY_UNKNOWN: '当前版本已没有这项能力。',
  OUTBOX_RESOLUTION_REQUIRED: '请先处理本机被拒绝的修改。',
  ROW_SYNC_REQUIRED: '该行的修改还在同步，请稍后再试。',
  TWIN_ACCESS_REVOKED: '管理员已关闭该业务，或撤销了你的访问权限。',
  MEMBER_CHANGED: '它由此前使用本机的成员写入，尚未提交。',
  MEMBER_REPLACED: '已有其他成员在本机登录。',
  COMPANY_LOGIN_EXPIRED:
    '你在公司的登录已过期。请重新登录公司，或联系管理员。你在本机的更改会保留，登录后继续提交。',
  CHANGE_FORBIDDEN: '你可以查看该业务，但无权做这项更改。',
  CONFLICT_GONE: '该项已处理。',
  RELEASE_MISSING: '它的版本尚未同步到本机。',
  RELEASE_UNKNOWN: '公司服务器已没有这个版本。',
  UNSUPPORTED_FACT_TYPE: broken,
  UNSUPPORTED_PROTOCOL_VERSION: '公司服务器需要其他版本的客户端。',
};

export default texts;
