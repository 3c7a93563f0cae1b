/** For whoever plans the steps of a job: what isn't written there is lost. */
export const STEPS_STAND_ALONE =
  '执行步骤的 Agent 看不到这里的任何对话和附件，只能读到步骤的标题、描述和前面步骤的产出。所以每一步的描述都要写全它需要的东西：文件的完整路径、链接、姓名、数字和用户的要求，不要写“上述文件”“刚才的讨论”。';
